import type { SessionId } from "../action-types.ts";
import { dropPlanningActor } from "../actor-lease.ts";
import type { ContextState } from "../context-state.ts";
import { releaseAcceptedExecutionState } from "./accepted-states.ts";
import { releaseExecutionArrivalState } from "./arrival-preview.ts";
import { releaseExecutionCheckpoint } from "./checkpoints.ts";
import { discardPendingExecution } from "./discard.ts";
import type { ExecutionSampler } from "./execution-state.ts";
import { releaseReturns, releaseSupportedPose } from "./supported-poses.ts";

/** A sound actor is kept for the next session; one that any rollback failed on never is. */
function handBack(state: ContextState, { pair, rollbackFailure }: ExecutionSampler): void {
  if (!pair) return;
  try {
    if (rollbackFailure || state.held || !state.owner.isCurrent()) return;
    pair.sandbox.reset();
    state.held = pair;
  } finally {
    if (state.held !== pair) pair.sandbox.dispose();
  }
}

export function releaseExecutionPlan(
  state: ContextState,
  sessionId: SessionId,
  { lease }: { lease?: object | null } = {},
): boolean {
  const session = state.samplers.get(sessionId);
  if (!session || (lease && lease !== session.execution)) return false;
  state.releasedSessions.add(sessionId);
  discardPendingExecution(session, session.pending, "execution-released");
  const isOwn = (row: { session: ExecutionSampler }) => row.session === session;
  for (const token of state.arrivals.handles(isOwn)) {
    releaseExecutionArrivalState(state, token, { sessionId });
  }
  for (const checkpoint of state.acceptedStates.handles(isOwn)) {
    releaseAcceptedExecutionState(state, checkpoint, { sessionId });
  }
  releaseReturns(state, isOwn);
  if (state.acceptedVisible?.session === session) state.acceptedVisible = null;
  state.samplers.delete(sessionId);
  handBack(state, session);
  return true;
}

export function disposeContext(state: ContextState): void {
  state.owner.dispose();
  for (const token of state.checkpoints.handles()) releaseExecutionCheckpoint(state, token);
  releaseReturns(state);
  state.visiblePoses?.dispose();
  for (const token of state.supportedPoses.handles()) releaseSupportedPose(state, token);
  for (const sessionId of [...state.samplers.keys()]) releaseExecutionPlan(state, sessionId);
  dropPlanningActor(state);
  state.releasedSessions.clear();
}
