/**
 * A presentation shows the resident on one of the room's own targets without holding the body against
 * furniture or people. The way back from it is let pass too, so that nobody is left stuck in a pose.
 */
import type { Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { passes } from "../../../lib/passes.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
import { isFinitePoint } from "../../room-model/floor-graph-port.ts";
import type { RefusedPresentation } from "../point-room-port.ts";
import { PLAN_EVIDENCE } from "./legacy-placement-standing.ts";
import type { StandingVerdict } from "./placement-types.ts";
import { vouchedFor } from "./room-floor.ts";
import type { PointRoomState } from "./room-state.ts";
import { anchorCurrent } from "./target-ownership.ts";

export const presentationExit = (point: Vector3): StandingVerdict => ({
  ...vouchedFor(point, "owned-presentation-exit"),
  overlapAllowed: true,
});

/** Where the resident leaves a target; null leaves the choice to the caller. */
export function exitFor(room: PointRoomState, anchor: ActionAnchor): Vector3 | null {
  if (!passes(room.checkOwner)) return null;
  const isWalked = room.walkingContact && anchor.walkingApproachAvailable !== false;
  return (isWalked ? anchor.approach : room.plannedExitByAnchor.get(anchor))?.clone() ?? null;
}

export function withFurniturePresentation<Result>(
  room: PointRoomState,
  anchor: ActionAnchor,
  id: string,
  character: Character,
  commit: () => Result,
  { probe = false } = {},
): Result | RefusedPresentation {
  const isOwned = anchorCurrent(room, anchor, id) && passes(room.check) && !character.disposed;
  if (room.presentationOwner || !isOwned) {
    return { accepted: false, reason: "legacy-bed-point-fallback-unowned" };
  }
  room.presentationOwner = { anchor, character };
  try {
    const result = commit();
    if (!probe && isRecord(result) && result.accepted) {
      const point = (room.plannedExitByAnchor.get(anchor) ?? room.home).clone();
      room.presentationExits.set(character, { anchor, id, point });
    }
    return result;
  } finally {
    room.presentationOwner = null;
  }
}

export function inspectPresentationExit(
  room: PointRoomState,
  point: Vector3,
  character: Character,
): StandingVerdict | null {
  if (!passes(room.check) || character.disposed || !isFinitePoint(point)) return null;
  const last = room.presentationExits.get(character);
  if (last?.point.equals(point) && anchorCurrent(room, last.anchor, last.id)) {
    return presentationExit(point);
  }
  if (!room.verifiedPlanExits.some((exit) => exit.equals(point))) return null;
  return { ...vouchedFor(point, "verified-exit", PLAN_EVIDENCE), overlapAllowed: true };
}
