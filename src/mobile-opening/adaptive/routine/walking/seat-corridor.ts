/** The few side steps beside a seat, which the floor graph doesn't know. */
import { Vector3 } from "three";
import {
  type SeatWalkingTailDescriptor,
  seatWalkingCorridorRoute,
} from "../../../room-model/presence-seat-walking-tail.ts";
import { type Director, geometryRevision, openSessionOf, staleReason } from "../director-state.ts";

export const tailStation = (tail: SeatWalkingTailDescriptor) =>
  new Vector3().fromArray(tail.originalStation);

/** The way along the corridor to its station, if the root is on it; nobody's right to it is asked. */
export function corridorToStation({ root }: Director, descriptor: SeatWalkingTailDescriptor) {
  const target = tailStation(descriptor);
  return seatWalkingCorridorRoute({ from: root.position, target, descriptor }) ?? [];
}

/** No plan holds from there: the resident goes back to the station before anything else begins. */
export function isBesideSeat(director: Director): boolean {
  const tail = director.current?.anchor?.seatWalkingTail;
  return Boolean(tail && corridorToStation(director, tail).length);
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
