import { blocked } from "../../../body/pose/verdict.ts";
import type { SessionId } from "../action-types.ts";
import type { ContextState } from "../context-state.ts";
import type { ExecutionSampler, PendingSample } from "./execution-state.ts";
import type { DiscardReceipt, InSession } from "./execution-types.ts";

function succeeds(restore: () => boolean): boolean {
  try {
    return restore();
  } catch {
    return false;
  }
}

/** Rolls the planning actor back. If any of it fails, the session refuses every later sample. */
export function discardPendingExecution(
  session: ExecutionSampler | undefined,
  pending: PendingSample | null | undefined,
  reason: string,
): DiscardReceipt {
  if (!session?.pair || pending?.status !== "pending") {
    return pending?.discardResult ?? { status: "ignored" };
  }
  pending.status = "discarded";
  const { sandbox, motion } = session.pair;
  const scopes = {
    "motion-pose-and-solvers": succeeds(() =>
      motion.rejectPlanningTransaction(pending.motionToken),
    ),
    "mixer-gait-idle": succeeds(() =>
      sandbox.restorePlanningAnimationState(pending.animationToken),
    ),
    "session-anchor-and-transition": succeeds(() => {
      pending.restoreSession();
      for (const transition of pending.createdTransitions) session.transitions.delete(transition);
      return true;
    }),
  };
  sandbox.releasePlanningAnimationState(pending.animationToken);
  if (session.pending === pending) session.pending = null;
  const named = (restored: boolean) =>
    Object.entries(scopes).flatMap(([scope, result]) => (result === restored ? scope : []));
  const unrestoredScopes = named(false);
  if (unrestoredScopes.length) session.rollbackFailure = "execution-sample-rollback-incomplete";
  const status = unrestoredScopes.length ? "blocked" : "discarded";
  pending.discardResult = { status, reason, restoredScopes: named(true), unrestoredScopes };
  return pending.discardResult;
}

export function discardExecutionPose(
  state: ContextState,
  sampled: object,
  { sessionId, reason = "sample-rejected" }: InSession & { reason?: string } = {},
): DiscardReceipt {
  const entry = state.sampled.get(sampled);
  if (!entry || entry.sessionId !== sessionId) return blocked("unowned-execution-sample");
  const { session, pending } = entry;
  if (!session || pending?.status !== "accepted") {
    return discardPendingExecution(session, pending, reason);
  }
  session.rollbackFailure = "accepted-execution-pose-not-reversible";
  return blocked(session.rollbackFailure, {
    discardReason: reason,
    unrestoredScopes: ["accepted-motion-and-animation-state"],
  });
}

export function discardExecutionSession(
  { samplers }: ContextState,
  sessionId: SessionId,
  { reason = "session-discarded" } = {},
): DiscardReceipt {
  const session = samplers.get(sessionId);
  return discardPendingExecution(session, session?.pending, reason);
}
