/** Fits a body onto a curved seat anew, for the feet that the resident really arrived on. */
import type { Quaternion, Vector3 } from "three";
import { MIXED_SEAT } from "../../../body/pose/presence-seat-load-mode.ts";
import { blocked } from "../../../body/pose/verdict.ts";
import { DEFAULT_HEIGHT, flatDistance, yawRotation } from "../../../body/standing.ts";
import type { ContactAnchor } from "../../contact-pose/anchors.ts";
import type { CurvedBodyProposal } from "../../contact-pose/curved-seat/curved-records.ts";
import { placeProposal, stationsBefore } from "../../contact-pose/curved-seat/seat-places.ts";
import type { PlanningCursor } from "../../planning-copy/planning-cursor.ts";
import type { Refusal } from "../action-types.ts";
import type { ContextState } from "../context-state.ts";
import { roomFacts } from "../solver/entry-search.ts";
import { captureCursor } from "./binding.ts";
import type { ExecutionArrivalState } from "./execution-state.ts";

export interface EntrySearch {
  readonly state: ContextState;
  readonly arrival: ExecutionArrivalState;
  readonly planned: ContactAnchor;
  isCurrent(): boolean;
  pause(): Promise<unknown>;
}

type Placed = ContactAnchor & { position: Vector3; quaternion: Quaternion };

const refuse = (why: string) => blocked(`execution-arrival-consumer-${why}`);

export const isAtLanding = ({ saved }: ExecutionArrivalState, point: Vector3) =>
  flatDistance(point, saved.rootPose.position) <= 1e-7;

function proposeSeat({ state, arrival, planned }: EntrySearch, spec: CurvedBodyProposal): Placed {
  const { record, pair } = arrival.session;
  const source = record.source as Placed;
  const frame = source.seatFrame?.current();
  const position = frame?.mapPosition(source.position) ?? source.position.clone();
  const yaw = frame?.yaw ?? source.yaw;
  const seat = { position, yaw, quaternion: yawRotation(yaw) };
  return {
    ...source,
    environmentSource: source,
    ...roomFacts(state.room),
    ...(record.id === "relax" && { deskSurface: null }),
    bodyObstacles: planned.bodyObstacles,
    ...placeProposal(seat, spec, pair.actor.contactMeasurements!.hip),
  };
}

/** The landing's rank among the standing points before the seat, nearest first; −1 if it is none. */
function stationRank({ state: { room }, arrival }: EntrySearch, seat: Placed): number {
  const height = arrival.session.pair.actor.height || DEFAULT_HEIGHT;
  return stationsBefore(seat, room, height).findIndex((point) => isAtLanding(arrival, point));
}

/** Work that starts from the landing and goes on where it left off, unseen by the session. */
function createFitCursor({ session, saved }: ExecutionArrivalState) {
  let cursor: PlanningCursor | null = null;
  const capture = () => captureCursor(session, session.execution.anchor);
  const release = () => {
    cursor?.release();
    cursor = null;
  };
  function resume<Value>(work: () => Value): { value: Value } | Refusal {
    if (!(cursor ?? saved.cursor).restore()) return refuse("source-restore-incomplete");
    const value = work();
    release();
    cursor = capture();
    return cursor ? { value } : refuse("cursor-unavailable");
  }
  function leave(caller: PlanningCursor): void {
    const isBack = caller.restore();
    caller.release();
    if (!isBack) throw new Error("execution-arrival-consumer-return-incomplete");
  }
  function run<Value>(work: () => Value) {
    const caller = capture();
    if (!caller) return refuse("checkpoint-unavailable");
    try {
      return resume(work);
    } finally {
      leave(caller);
    }
  }
  return { run, release };
}

async function fitBody(search: EntrySearch, seat: Placed, spec: CurvedBodyProposal) {
  const { arrival, planned, isCurrent: current } = search;
  const { pair, record, budget } = arrival.session;
  const fit = createFitCursor(arrival);
  let steps: ReturnType<NonNullable<typeof pair.actor.planCurvedSeatBodySteps>> | undefined;
  try {
    const feet = fit.run(() => pair.motion.captureActualSeatArrivalFeet(planned, seat.quaternion));
    if ("reason" in feet || feet.value?.status !== "proposal") return null;
    // Spent even if the fit is cancelled.
    budget.bodyTrials++;
    const arrivalFloorFeet = spec.supportMode === MIXED_SEAT ? feet.value : undefined;
    const options = { current, proposals: [{ ...spec, yaw: 0 }], arrivalFloorFeet };
    while (current()) {
      const step = fit.run(() => {
        steps ??= pair.actor.planCurvedSeatBodySteps!(seat, record.id, options);
        return steps.next();
      });
      if ("reason" in step) return step;
      if (step.value.done) {
        steps = undefined;
        const { status, anchor } = step.value.value;
        return (status === "ready" && anchor) || null;
      }
      await search.pause();
    }
    return refuse("cancelled");
  } finally {
    try {
      const open: Iterator<unknown> | undefined = steps;
      if (open && current()) fit.run(() => open.return?.());
    } finally {
      fit.release();
    }
  }
}

/** Null when the proposal doesn't fit. Only the station that the resident stands on is ever tried. */
export async function refitCurvedSeat(
  search: EntrySearch,
  spec: CurvedBodyProposal,
  lowestRank = -1,
): Promise<ContactAnchor | Refusal | null> {
  const seat = proposeSeat(search, spec);
  if (stationRank(search, seat) < lowestRank) return null;
  const fitted = await fitBody(search, seat, spec);
  if (!fitted || "reason" in fitted) return fitted;
  const { approach, seatEntryStanding, entry } = search.planned;
  return { ...fitted, approach: approach.clone(), seatEntryStanding, entry };
}
