import { activityOf, type Director } from "../director-state.ts";
import type { FramePhase, FrameState } from "../director-types.ts";
import { block, retirement } from "../retirement.ts";
import type {
  ContactTransition,
  ExecutionBlock,
  SessionExecution,
} from "../sessions/session-records.ts";

export const frameState = (
  director: Director,
  phase: FramePhase,
  more: Partial<FrameState> = {},
): FrameState => ({
  moving: false,
  id: activityOf(director),
  requestToken: director.current?.requestToken ?? null,
  phase,
  ...more,
});

export const blockedFrame = (director: Director, reason: string): FrameState =>
  frameState(director, "blocked", { blocked: true, reason });

/** A blocked frame that names no command. */
export function bareBlockedFrame(director: Director, reason: string): FrameState {
  const { requestToken, ...frame } = blockedFrame(director, reason);
  return frame;
}

export const waitingFrame = (director: Director, reason: string, resumePhase: FramePhase) =>
  frameState(director, "waiting", { waiting: true, retryable: true, reason, resumePhase });

export function retiredFrame(director: Director, shape = blockedFrame): FrameState | null {
  const reason = retirement(director);
  return reason === null ? null : shape(director, reason);
}

/** Blocks the execution and says so. */
export function blockWithFrame(
  director: Director,
  kind: ExecutionBlock["kind"],
  reason: string,
  shape = blockedFrame,
): FrameState {
  block(director, kind, reason);
  return shape(director, reason);
}

export const transitionPhase = ({ entering, reversing }: ContactTransition) =>
  entering && !reversing ? "enter" : "exit";

/** Leaves landings and stops out of account. */
export function actionPhase({ transition, path, anchor }: SessionExecution) {
  if (transition) return transitionPhase(transition);
  if (path.length) return "approach";
  return anchor ? "contact" : "free";
}

export function entryMethod({ execution: { actionPlan } }: Director): string | null {
  return (actionPlan?.status === "ready" && actionPlan.method) || null;
}

/** The state of a frame that went its ordinary way. */
export function finalFrame(director: Director, moving: boolean): FrameState {
  const { execution } = director;
  const id = activityOf(director);
  const phase = execution.landing || execution.grounding ? "settle" : actionPhase(execution);
  return frameState(director, phase, {
    moving,
    entryMethod: entryMethod(director),
    sleeping: id === "sleep" && execution.anchor !== null && !execution.transition,
    reading: id === "read" && !moving,
    tired: id === "tired",
    elapsed: execution.elapsed,
  });
}
