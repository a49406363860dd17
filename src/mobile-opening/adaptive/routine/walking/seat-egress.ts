/** The way from beside a seat back to where the floor graph begins. */
import type { Vector3 } from "three";
import type { SeatWalkingTailDescriptor } from "../../../room-model/presence-seat-walking-tail.ts";
import { type Director, geometryRevision } from "../director-state.ts";
import { block } from "../retirement.ts";
import { standsFree } from "../sessions/session-records.ts";
import { halt, setPath } from "./path.ts";
import { fallBackOnStanding } from "./replanning.ts";
import { corridorToStation, ownedSeatCorridorRoute, tailStation } from "./seat-corridor.ts";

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
  halt(director);
  setPath(director, route, station);
  return true;
}
