/** Runs a seat entry from the real landing, frame by frame, on a cursor that nobody else sees. */
import { blocked, detailOf } from "../../../body/pose/verdict.ts";
import { yawRotation } from "../../../body/standing.ts";
import type { ContextState } from "../context-state.ts";
import { releaseAcceptedExecutionState } from "./accepted-states.ts";
import { arrivalState } from "./arrival-states.ts";
import { captureCursor } from "./binding.ts";
import { discardPendingExecution } from "./discard.ts";
import type { ArrivalPreview, BoundSampler, ExecutionArrivalState } from "./execution-state.ts";
import type { Handle, InSession, PreviewStep } from "./execution-types.ts";
import { copyRootPose } from "./root-pose.ts";
import { closeTransaction } from "./sample-commit.ts";
import { sampleExecutionPose } from "./sample-pose.ts";
import { executionTransitionDuration } from "./transitions.ts";

/** A longer entry could not be taken back: the director's history holds no more. */
const MAX_FRAMES = 512;
const UNPROVED = { entryQualified: false, continuousTrajectory: false } as const;

interface PreviewFrame {
  dt: number;
  time: number;
  reducedMotion?: boolean;
}

const refuse = (why: string) => blocked(`execution-arrival-preview-${why}`);

export const isFrameTime = ({ dt, time }: PreviewFrame) => dt > 0 && Number.isFinite(dt + time);

export function beginExecutionArrivalPreview(
  state: ContextState,
  token: Handle,
  { sessionId }: InSession,
) {
  const arrival = arrivalState(state, token, sessionId);
  if ("reason" in arrival) return arrival;
  const { session, saved, owner } = arrival;
  const { id, anchor } = session.execution;
  if (!anchor || (id !== "relax" && id !== "read")) return refuse("seat-required");
  const rootPose = copyRootPose(saved.rootPose);
  const transition = {
    from: rootPose.position,
    fromQ: rootPose.quaternion,
    to: session.pair.motion.targetPosition(anchor, id),
    q: anchor.quaternion?.clone() ?? yawRotation(anchor.yaw),
    t: 0,
    entering: true,
  };
  const timing = executionTransitionDuration(state, session.execution, {
    sessionId,
    transition,
    rootPose,
  });
  if (timing.status !== "ready") return timing;
  const { duration } = timing;
  if (!(duration > 0)) return refuse("duration-unavailable");
  const preview = state.previews.issue({
    token,
    session,
    transition,
    transitions: new WeakMap(),
    duration,
    elapsed: 0,
    frames: 0,
    time: owner.frame.time,
    cursor: null,
    done: false,
  });
  return { status: "ready" as const, preview, duration, ...UNPROVED };
}

/** Accepts the session's ready sample without ever showing it. */
function acceptPrivately(session: BoundSampler): boolean {
  const { pending } = session;
  if (!pending?.proved?.context.current() || closeTransaction(session, pending) !== "closed") {
    return false;
  }
  pending.status = "previewed";
  session.pending = null;
  return true;
}

function advance(
  state: ContextState,
  arrival: ExecutionArrivalState,
  preview: ArrivalPreview,
  { dt, time, reducedMotion = false }: PreviewFrame,
): PreviewStep {
  const { session, transition } = preview;
  const { execution, sessionId } = session;
  if (!(preview.cursor ?? arrival.saved.cursor).restore()) {
    return refuse("source-restore-incomplete");
  }
  session.transitions = preview.transitions;
  transition.t = preview.elapsed + dt;
  const progress = Math.min(1, transition.t / preview.duration);
  const rootPose = copyRootPose(session.pair.actor.root);
  const entry = { progress, entering: true, contactAnchor: execution.anchor };
  const sample = sampleExecutionPose(state, execution, {
    sessionId,
    phase: "enter",
    sourceRootPose: rootPose,
    rootPose,
    transition,
    progress,
    frame: { dt, time, id: execution.id, reducedMotion, transition: entry },
  });
  const frames = preview.frames + 1;
  if (sample.status !== "ready") return { ...sample, progress, frames, ...UNPROVED };
  if (!acceptPrivately(session)) return refuse("advance-incomplete");
  const cursor = captureCursor(session, execution.anchor, transition);
  if (!cursor) return refuse("cursor-unavailable");
  preview.cursor?.release();
  Object.assign(preview, { cursor, elapsed: transition.t, time, frames });
  const { position, quaternion } = sample.rootPose;
  return {
    status: progress === 1 ? "ready" : "pending",
    progress,
    frames,
    sampledTime: time,
    sampledDt: dt,
    diagnostics: sample.diagnostics,
    sampledRoot: { position: position.toArray(), quaternion: quaternion.toArray() },
    coverage: "actual-arrival-native-sampled-entry-frames",
    ...UNPROVED,
  };
}

/** Session and planning actor are afterwards as they were before. */
export function sampleExecutionArrivalPreview(
  state: ContextState,
  handle: Handle,
  { sessionId, ...frame }: InSession & PreviewFrame,
): PreviewStep {
  const preview = state.previews.get(handle);
  if (!preview || preview.session.sessionId !== sessionId) {
    return blocked("unowned-execution-arrival-preview");
  }
  const arrival = arrivalState(state, preview.token, sessionId);
  if ("reason" in arrival) return arrival;
  if (preview.done) return refuse("already-complete");
  if (!isFrameTime(frame) || frame.time <= preview.time) return refuse("frame-time-invalid");
  if (preview.frames >= MAX_FRAMES) return blocked("recovery-history-budget-exhausted");

  const { session } = preview;
  const caller = captureCursor(session, session.execution.anchor, preview.transition);
  if (!caller) return refuse("state-unavailable");
  const before = { ...session };
  let step: PreviewStep;
  try {
    step = advance(state, arrival, preview, frame);
  } catch (error) {
    step = blocked(detailOf(error) || "execution-arrival-preview-failed");
  }
  preview.done = step.status !== "pending";
  discardPendingExecution(session, session.pending, "arrival-preview-return");
  Object.assign(session, before);
  const isBack = caller.restore();
  caller.release();
  return isBack ? step : refuse("return-incomplete");
}

export function releaseExecutionArrivalPreview(
  { previews }: ContextState,
  handle: Handle,
  { sessionId }: InSession,
) {
  const preview = previews.get(handle);
  if (!preview || preview.session.sessionId !== sessionId) {
    return blocked("unowned-execution-arrival-preview");
  }
  previews.delete(handle);
  preview.cursor?.release();
  return { status: "released" as const };
}

export function releaseExecutionArrivalState(state: ContextState, token: Handle, owner: InSession) {
  const arrival = state.arrivals.get(token);
  if (!arrival || arrival.session.sessionId !== owner.sessionId) {
    return blocked("unowned-execution-arrival-state");
  }
  for (const preview of state.previews.handles((row) => row.token === token)) {
    releaseExecutionArrivalPreview(state, preview, owner);
  }
  state.arrivals.delete(token);
  return releaseAcceptedExecutionState(state, arrival.checkpoint, owner);
}
