/** Where the next command starts while the actor is still on furniture, or on the way out of it. */
import type { Vector3 } from "three";
import { yawRotation } from "../../body/standing.ts";
import { isFinitePoint } from "../../room-model/floor-graph-port.ts";
import type { FloorVerdict } from "../../room-model/resident-room.ts";
import { issueTraversalAdmission } from "../driver/traversal-admission.ts";
import { placedExit, placementRefusal } from "./director-placement.ts";
import { type Director, inspectLanding, isOwnerCurrent } from "./director-state.ts";

function pinnedLanding({ state: { transition, current }, isActor, room }: Director) {
  if (!transition?.pin) return null;
  const { anchor, approach, point } = transition.pin;
  const isUnchanged =
    current?.anchor === anchor &&
    anchor.approach === approach &&
    approach.equals(point) &&
    transition.to.equals(point);
  return isUnchanged && isActor() && room.isCurrent?.() !== false ? point : null;
}

/** A new point. It doesn't say that the actor has arrived there. */
export function commandOrigin(director: Director): Vector3 {
  const { state, character } = director;
  if (state.anchor && state.pointOwner) return placedExit(director).clone();
  return (state.anchor?.approach ?? pinnedLanding(director) ?? character.root.position).clone();
}

const INTENT = [
  "current",
  "desired",
  "anchor",
  "transition",
  "request",
  "clock",
  "pointOwner",
] as const;

/** A new token for judging the actor as if it stood at the command origin; null off furniture. */
export function traversalAdmission(director: Director): object | null {
  const { state, character, room } = director;
  const owner = state.anchor ?? state.transition?.pin?.anchor;
  if (!owner || director.placementMode || !isOwnerCurrent(director)) return null;
  const { approach, yaw } = owner;
  if (state.current?.anchor !== owner || !approach || !Number.isFinite(yaw)) return null;
  const point = commandOrigin(director);
  const { pointOwner } = state;
  const isRefused = pointOwner
    ? placementRefusal(director, { id: "idle", destination: point }, "exit", pointOwner)
    : !point.equals(approach);
  if (isRefused) return null;
  const captured = { ...state };
  const current = () =>
    isOwnerCurrent(director) &&
    INTENT.every((key) => state[key] === captured[key]) &&
    state.current?.anchor === owner &&
    owner.approach === approach &&
    owner.yaw === yaw &&
    (pointOwner !== null || approach.equals(point)) &&
    commandOrigin(director).equals(point);
  const receipt = { character, room, point: point.clone(), quaternion: yawRotation(yaw), current };
  return issueTraversalAdmission(receipt);
}

/** The floor and its occupants at the point where the last exit landed; null for any other point. */
export function inspectOwnedExit(director: Director, point: Vector3): FloorVerdict | null {
  const receipt = director.state.exitReceipt;
  if (!receipt || !isFinitePoint(point) || point.distanceToSquared(receipt.point) > 1e-10) {
    return null;
  }
  if (!isOwnerCurrent(director) || receipt.owner.isCurrent?.() !== true) return null;
  try {
    return inspectLanding(director, point) ?? null;
  } catch {
    return { status: "blocked", reason: "legacy-floor-inspector-failed" };
  }
}

/** The way from the command origin; null when there is none. */
export function routeTo(director: Director, goal: Vector3): Vector3[] | null {
  const options = { traversalAdmission: traversalAdmission(director) };
  const route = director.room.graph?.route(commandOrigin(director), goal, options);
  return route?.length ? route : null;
}
