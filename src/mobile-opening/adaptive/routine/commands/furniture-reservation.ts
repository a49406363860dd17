/** Brings the resident to stand, and keeps it there while a furniture action is planned. */
import { blocked, type Refusal } from "../../../body/pose/verdict.ts";
import { type Director, geometryRevision, sessionOf } from "../director-state.ts";
import type { Departure, FurnitureReservation, RoutineRequest } from "../director-types.ts";
import { startManualReturn } from "../frame/manual-return.ts";
import { cancelPreparations, ownerRefusal, retirement } from "../retirement.ts";
import {
  automaticIdle,
  beginIdle,
  dropQueued,
  queueRequest,
  supersedeDeferredStop,
} from "../sessions/requests.ts";
import {
  isAtFurniture,
  type Reservation,
  standsFree,
  type WalkingStop,
} from "../sessions/session-records.ts";
import { discardSessionSample } from "../sessions/teardown.ts";
import { replaceRejectedUnstartedTurn } from "../walking/heading-turn.ts";
import { setPath } from "../walking/path.ts";
import { isBesideSeat } from "../walking/seat-corridor.ts";
import { standingStopAt } from "../walking/standing.ts";
import {
  departureFrom,
  navigationOrigin,
  regainStand,
  startWalkingStop,
} from "../walking/walking-stop.ts";

/** Goes on with the walk that a stop interrupted, unless the world has changed since. */
function resumeWalk(director: Director, stop: WalkingStop, path = stop.originalPath): void {
  if (retirement(director) || stop.record !== sessionOf(director)) return;
  if (stop.revision === geometryRevision(director)) setPath(director, path);
}

function release(director: Director, reservation: Reservation): void {
  if (reservation.released) return;
  reservation.released = true;
  const { manualReturn, walkingStop } = director;
  const { grounding, headingTurn, walkRecovery } = director.execution;
  if (manualReturn?.reservation === reservation) manualReturn.reservation = null;
  if (director.manualPreparation === reservation) director.manualPreparation = null;
  if (walkingStop?.lease === reservation) {
    director.walkingStop = null;
    resumeWalk(director, walkingStop);
  }
  if (grounding?.lease === reservation) {
    // It is played out: a foot may be in the air, and only its idle frame ends a turn that was cut short.
    grounding.lease = null;
    grounding.arrival = true;
    grounding.onReady = (stop) => {
      if (stop.status === "ready") resumeWalk(director, grounding, stop.remainingPath);
    };
  }
  if (headingTurn?.stop?.lease === reservation) {
    headingTurn.stop = null;
    headingTurn.stopAt = null;
  }
  if (walkRecovery?.stop?.lease === reservation) walkRecovery.stop = null;
  if (reservation.record?.status === "preparing") {
    director.sessions.finish(reservation.record, "cancelled", "preparation-released");
  }
  reservation.settle(blocked("preparation-released"));
}

function createReservation(director: Director, intent?: RoutineRequest | null) {
  const { sessions } = director;
  const record = intent ? sessions.create(intent, { manual: true, phase: "preparing" }) : null;
  let resolve: ((result: Departure | Refusal) => void) | null;
  const ready = new Promise<Departure | Refusal>((settle) => {
    resolve = settle;
  });
  const reservation: Reservation = {
    origin: navigationOrigin(director).clone(),
    record,
    released: false,
    waitingDeparture: false,
    settle(result) {
      const settle = resolve;
      if (!settle) return;
      resolve = null;
      if (result.status === "ready") {
        reservation.origin = result.origin.clone();
        if (record) record.departureReceipt = result.departureReceipt;
      } else sessions.finish(record, "rejected", result.reason);
      settle(result);
    },
    release: () => release(director, reservation),
  };
  return { reservation, ready };
}

/** Gets a resident who is on its feet to a supported stop; answers why that can't be begun. */
function stopFor(director: Director, reservation: Reservation): Refusal | null {
  if (!director.current) beginIdle(director);
  const turn = replaceRejectedUnstartedTurn(director);
  if (turn?.status === "blocked") return turn;
  if (sessionOf(director)?.terminal) {
    if (!regainStand(director)) return blocked("grounded-departure-source-unavailable");
    beginIdle(director, { groundedContinuation: true });
  }
  const retired = retirement(director);
  if (retired) return blocked(retired);
  const { actionPlan } = director.execution;
  if (actionPlan?.status === "blocked") return actionPlan;
  const returning = startManualReturn(director, reservation);
  if (returning) return returning.status === "blocked" ? returning : null;
  startWalkingStop(director, { lease: reservation, onReady: reservation.settle });
  return null;
}

export function reserveFurniturePreparation(
  director: Director,
  intent?: RoutineRequest | null,
): FurnitureReservation {
  director.manualPreparation?.release();
  discardSessionSample(director, sessionOf(director), "furniture-preparation-reserved");
  supersedeDeferredStop(director, null, "furniture-preparation-reserved");
  const { reservation, ready } = createReservation(director, intent);
  director.manualPreparation = reservation;
  cancelPreparations(director, "manual-furniture-preparation");
  dropQueued(director, "superseded", "manual-furniture-preparation");

  const gate = ownerRefusal(director);
  if (gate) reservation.settle(blocked(gate));
  else if (isAtFurniture(director.execution) || isBesideSeat(director)) {
    reservation.waitingDeparture = true;
    queueRequest(director, automaticIdle());
  } else {
    const refusal = stopFor(director, reservation);
    if (refusal) reservation.settle(blocked(refusal.reason));
  }
  const { record } = reservation;
  return {
    ready,
    record,
    sessionId: record?.sessionId ?? null,
    get departure() {
      return record?.departureReceipt ?? null;
    },
    release: reservation.release,
  };
}

/** Settles a reservation that waited for the resident to get up, once it stands. */
export function settleReservation(director: Director): void {
  const { manualPreparation: reservation, execution, root } = director;
  if (!reservation?.waitingDeparture || !standsFree(execution)) return;
  if (execution.blocked || !execution.motionFrame || execution.sampleFailure) return;
  const certificate = standingStopAt(director, root.position, root.quaternion);
  if (certificate.status !== "ready") {
    reservation.settle(blocked(certificate.reason ?? "departure-not-supported"));
    return;
  }
  reservation.waitingDeparture = false;
  reservation.settle(departureFrom(director, sessionOf(director), certificate));
}
