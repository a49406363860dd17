/** The few side steps beside a seat, which the floor graph doesn't know. */
import { Vector3 } from "three";
import {
  type SeatWalkingTailDescriptor,
  seatWalkingCorridorRoute,
} from "../../../room-model/presence-seat-walking-tail.ts";
import { type Director, geometryRevision, openSessionOf, staleReason } from "../director-state.ts";
import { block } from "../retirement.ts";
import { standsFree } from "../sessions/session-records.ts";
import { fallBackOnStanding, setPath } from "./walking-paths.ts";

export const tailStation = (tail: SeatWalkingTailDescriptor) =>
  new Vector3().fromArray(tail.originalStation);

/** The way along the corridor to its station, if the root is on it; nobody's right to it is asked. */
export function corridorToStation({ root }: Director, descriptor: SeatWalkingTailDescriptor) {
  const target = tailStation(descriptor);
  return seatWalkingCorridorRoute({ from: root.position, target, descriptor }) ?? [];
}

/** Null unless the session's own, still valid plan declared this very corridor. */
export function ownedSeatCorridorRoute(
  director: Director,
  target: Vector3,
  remaining?: Vector3[],
): Vector3[] | null {
  const { context, current, execution, root } = director;
  const descriptor = current?.anchor?.seatWalkingTail;
  const plan = openSessionOf(director)?.prepared;
  if (!context || !descriptor || plan?.status !== "ready") return null;
  const owned =
    JSON.stringify(plan.anchor?.seatWalkingTail) === JSON.stringify(descriptor) &&
    descriptor.sourceRevision === geometryRevision(director) &&
    !staleReason(director, plan, "approach");
  if (!owned) return null;
  const avoidance = execution.walkAvoidance;
  const edgeAllowed = avoidance && ((points: readonly Vector3[]) => avoidance.edgeAllowed(points));
  const from = root.position;
  return seatWalkingCorridorRoute({ from, target, descriptor, remaining, edgeAllowed });
}

/** No route starts beside the seat, so a changed room is left by the old corridor, proved step by step. */
function outdatedCorridor(director: Director, tail: SeatWalkingTailDescriptor): Vector3[] | null {
  if (tail.sourceRevision === geometryRevision(director)) return null;
  const receipt = fallBackOnStanding(director);
  director.execution.actionPlan = receipt;
  return receipt?.status === "ready" ? corridorToStation(director, tail) : null;
}

/** True if the next action must wait: the resident first walks back to the station, or can't. */
export function beginSeatWalkingEgress(director: Director): boolean {
  const { current, execution } = director;
  const tail = current?.anchor?.seatWalkingTail;
  if (!tail || !standsFree(execution)) return false;
  if (!corridorToStation(director, tail).length) {
    execution.seatTailEgress = null;
    return false;
  }
  const station = tailStation(tail);
  const route = ownedSeatCorridorRoute(director, station) ?? outdatedCorridor(director, tail);
  if (!route?.length) {
    block(director, "plan-stale", "seat-walking-corridor-retired");
    return true;
  }
  execution.seatTailEgress = { record: current._session };
  setPath(director, route, station);
  execution.walkSpeed = 0;
  execution.stillTime = 0;
  return true;
}
