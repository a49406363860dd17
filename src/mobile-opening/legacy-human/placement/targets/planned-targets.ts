/** Targets out of a room's action plan, which saves their search. */
import { Quaternion, Vector3 } from "three";
import { type AnchorGroup, useOfCategory } from "../../../body/furniture-categories.ts";
import type { LoadedRoomIdentity } from "../../../room-files/loaded-room-identity.ts";
import type { FurnitureItem } from "../../../room-model/resident-room.ts";
import {
  type FurnitureActionPlan,
  furnitureActionIds,
  getFurnitureActionPlanNomination,
  type FurnitureActionPlanNomination as Nomination,
} from "../../furniture-action-plan-artifact.ts";
import type { PlacementTarget } from "../placement-types.ts";
import { inspectPreparedFloor, walkingFloorPoint } from "../room-floor.ts";
import type { PointRoomState, RoomTask } from "../room-state.ts";
import { own, rememberFailure } from "../target-ownership.ts";
import { approachBy, type ExitNomination, exitPoint, homeForShow } from "./exit-points.ts";
import { orientationFrame } from "./lying-pose.ts";
import { clearFurnitureContactNomination } from "./seat-targets.ts";

const planKey = (id: string, key: string) => `${id}:${key}`;

const isFullyVerified = ({ plannedStatus, verification, rigSha256 }: Nomination) =>
  (plannedStatus === "ready" || plannedStatus === "point-fallback") &&
  verification.contact &&
  verification.exit &&
  verification.cancel &&
  rigSha256 !== "";

const exitsOf = ({ approach, plannedExit, plannedFallback }: Nomination) =>
  [plannedFallback?.exit, plannedExit?.endpoint, approach, plannedFallback?.cancelExit]
    .filter((point) => point !== undefined)
    .map((point) => new Vector3(...point));

export function readNominations(
  plan: FurnitureActionPlan | null,
  identity: LoadedRoomIdentity | null,
  furniture: readonly FurnitureItem[],
) {
  const plannedTargets = new Map<string, Nomination>();
  for (const { key, category, bounds } of furniture) {
    for (const id of furnitureActionIds(category)) {
      const found = getFurnitureActionPlanNomination(plan, { identity, key, id, category, bounds });
      if (found) plannedTargets.set(planKey(id, key), found);
    }
  }
  const verifiedPlanExits = [...plannedTargets.values()].filter(isFullyVerified).flatMap(exitsOf);
  return { plannedTargets, verifiedPlanExits };
}

/** The plan's nomination, while the floor still carries it. */
export async function usableNomination(
  room: PointRoomState,
  id: string,
  key: string,
  task: RoomTask,
): Promise<Nomination | null> {
  const planned = room.plannedTargets.get(planKey(id, key));
  if (!planned) return null;
  const needsFloor = room.walkingContact && id === "plant";
  if (needsFloor && !walkingFloorPoint(room, new Vector3(...planned.position))) return null;
  const floor = await inspectPreparedFloor(room, new Vector3(...planned.approach), task);
  return floor.status === "supported" ? planned : null;
}

function candidateOf(item: FurnitureItem, planned: Nomination): PlacementTarget {
  const { yaw, surface, floorY, exitKind, orientationSource, bedSupportProfile } = planned;
  const { quaternion, bedFrame } = planned;
  return {
    ...item,
    ...{ yaw, surface, floorY, exitKind, orientationSource, bedSupportProfile },
    approach: new Vector3(...planned.approach),
    position: new Vector3(...planned.position),
    quaternion: quaternion && new Quaternion(...quaternion),
    orientationFrame:
      bedFrame &&
      orientationFrame({
        centre: new Vector3(...bedFrame.centre),
        forward: new Vector3(...bedFrame.forward),
        yaw: bedFrame.yaw,
      }),
    legacy: true,
    placementOnly: true,
  };
}

/** A plan knows nothing of the floor on which this visit's resident walks. */
async function walkingExit(
  room: PointRoomState,
  candidate: PlacementTarget,
  group: AnchorGroup,
  task: RoomTask,
): Promise<ExitNomination | null> {
  const { position, yaw } = candidate;
  if (group === "plants") {
    const point = walkingFloorPoint(room, position);
    return point && { point, kind: "local-walking" };
  }
  const seat = group === "seats" ? { contact: position.toArray(), yaw } : undefined;
  const bedFrame = candidate.orientationFrame?.current();
  return exitPoint(room, candidate, task, { seat, bedFrame, walking: true });
}

export async function buildPlannedTarget(
  room: PointRoomState,
  item: FurnitureItem,
  planned: Nomination,
  task: RoomTask,
): Promise<PlacementTarget | null> {
  const { diagnostics } = room;
  const { group } = useOfCategory(item.category)!;
  const candidate = candidateOf(item, planned);
  diagnostics.precomputedTargets = (diagnostics.precomputedTargets ?? 0) + 1;
  if (group === "seats") {
    const given = { contact: planned.position, yaw: planned.yaw };
    const seat = await clearFurnitureContactNomination(room, item, given, task);
    if (!seat) {
      return rememberFailure(room, item.key, "furniture-contact-surface-intersects-structure");
    }
    if (seat !== given) candidate.surface = candidate.position.fromArray(seat.contact).y;
  }
  if (room.walkingContact) {
    const exit = await walkingExit(room, candidate, group, task);
    Object.assign(candidate, approachBy(room, exit ?? homeForShow(room)));
    if (exit) diagnostics.localWalkingApproaches = (diagnostics.localWalkingApproaches ?? 0) + 1;
  }
  task.check();
  const target = own(room, candidate, group);
  if (target === candidate && isFullyVerified(planned)) {
    const isCutOff = target.walkingApproachAvailable === false;
    room.verifiedPlanAnchors.add(target);
    room.plannedExitByAnchor.set(target, isCutOff ? room.home.clone() : exitsOf(planned)[0]);
  }
  return target;
}
