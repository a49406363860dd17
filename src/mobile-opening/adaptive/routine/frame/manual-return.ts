/** Eases a captured motion back to the grounded pose, so that a furniture command can depart. */
import { presenceHumanMotion } from "../../../../lib/game/human-motions.ts";
import { clamp } from "../../../../lib/numbers.ts";
import { blocked, type Refusal } from "../../../body/pose/verdict.ts";
import {
  activityOf,
  type Director,
  floorAnchor,
  type ManualReturn,
  sessionOf,
} from "../director-state.ts";
import type { FrameState } from "../director-types.ts";
import { releaseGroundedPose, releaseManualReturn, retirement } from "../retirement.ts";
import { beginIdle } from "../sessions/requests.ts";
import { inSession, type Reservation } from "../sessions/session-records.ts";
import { startWalkingStop } from "../walking/walking-stop.ts";
import { animateFrame, sampleWaiting } from "./execution-frame.ts";
import { bareBlockedFrame, blockWithFrame, frameState, retiredFrame } from "./frame-states.ts";
import { groundedPoseOwner } from "./grounded-pose.ts";
import { captureVisiblePose, restoreVisiblePose } from "./pose-checkpoints.ts";

const RETURN_SECONDS = { asked: 0.4, least: 0.25, most: 0.6, perFrame: 0.05 };

/** Null where there is nothing to return from. */
export function startManualReturn(
  director: Director,
  reservation: Reservation,
): { status: "ready" } | Refusal | null {
  const { context, current, execution } = director;
  if (director.manualReturn) {
    director.manualReturn.reservation = reservation;
    return { status: "ready" };
  }
  if (!context || !current?.inPlace || !presenceHumanMotion(current.id)) return null;
  if (execution.path.length || execution.headingTurn || execution.grounding) return null;
  const hold = !director.walkingStop && groundedPoseOwner(director);
  if (!hold) return null;

  const record = current._session;
  const begun = context.beginSupportedPoseReturn(hold.token, {
    ...inSession(record),
    duration: RETURN_SECONDS.asked,
  });
  if (begun.status !== "ready") return blocked(begun.reason ?? "supported-pose-return-unavailable");
  const { handle, duration } = begun;
  if (!(duration >= RETURN_SECONDS.least && duration <= RETURN_SECONDS.most)) {
    context.releaseSupportedPoseReturn(handle);
    return blocked("supported-pose-return-duration-unavailable");
  }
  director.manualReturn = { handle, duration, t: 0, record, state: execution, reservation };
  return { status: "ready" };
}

function fail(director: Director, { reservation }: ManualReturn, reason: string): FrameState {
  releaseManualReturn(director);
  releaseGroundedPose(director);
  reservation?.settle(blocked(reason));
  return blockWithFrame(director, "recovery-blocked", reason, bareBlockedFrame);
}

function depart(director: Director, { reservation, record }: ManualReturn): void {
  const lease = reservation === director.manualPreparation ? reservation : null;
  releaseManualReturn(director);
  record.pendingOutcome ??= { kind: "superseded", reason: "manual-furniture-preparation" };
  beginIdle(director, { groundedContinuation: true });
  // A retirement has settled the reservation.
  if (!retirement(director)) startWalkingStop(director, { lease, onReady: lease?.settle });
}

export function tickManualReturn(
  director: Director,
  running: ManualReturn,
  dt: number,
  time: number,
): FrameState {
  const { record, state, handle, duration } = running;
  if (record !== sessionOf(director) || state !== director.execution || record.terminal) {
    return fail(director, running, "supported-pose-return-owner-changed");
  }
  const previous = captureVisiblePose(director);
  if (!previous) return retiredFrame(director, bareBlockedFrame)!;
  const advance = clamp(dt, 0, RETURN_SECONDS.perFrame);
  const t = Math.min(duration, running.t + advance);
  const progress = t / duration;
  animateFrame(
    director,
    { id: activityOf(director), dt: advance, time, floorAnchor: floorAnchor(director) },
    { phase: "free", previous, supportedPoseReturn: { handle, progress } },
  );
  const waiting = sampleWaiting(director, previous);
  if (waiting) return waiting;
  const failure = retirement(director) ?? state.sampleFailure?.reason;
  if (failure) {
    restoreVisiblePose(previous);
    return fail(director, running, failure);
  }

  running.t = t;
  const accepted = state.lastAcceptedSample?.supportedPoseReturn;
  if (accepted?.complete && accepted.progress === 1) depart(director, running);
  else if (progress >= 1) {
    return fail(director, running, "supported-pose-return-final-commit-unconfirmed");
  }
  return (
    retiredFrame(director, bareBlockedFrame) ??
    frameState(director, "settle", {
      moving: true,
      returningSupportedPose: true,
      returnProgress: accepted?.progress ?? progress,
    })
  );
}
