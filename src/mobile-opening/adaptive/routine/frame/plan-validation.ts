/** What becomes of a running action when the world is no longer the one that it was planned in. */
import { blocked } from "../../../body/pose/verdict.ts";
import { retireContact } from "../contact/contact.ts";
import {
  type Director,
  geometryRevision,
  openSessionOf,
  resolveExecution,
  staleReason,
} from "../director-state.ts";
import type { FrameState } from "../director-types.ts";
import {
  cancelPreparations,
  ownerFailure,
  releaseGroundedPose,
  retireOwner,
} from "../retirement.ts";
import { rejectAction } from "../sessions/refusals.ts";
import type { StopRequest } from "../sessions/session-records.ts";
import { setPath } from "../walking/path.ts";
import { adoptPlan, fallBackOnStanding, replanOrStop, stopOrBlock } from "../walking/replanning.ts";
import { startStopOrBlock } from "../walking/walking-stop.ts";
import { actionPhase, blockedFrame, retiredFrame } from "./frame-states.ts";
import { captureVisiblePose } from "./pose-checkpoints.ts";

const VALIDATION_SECONDS = 0.3;

function admitAgain(director: Director, reason: string, phase: string): void {
  const plan = resolveExecution(director, director.current!) ?? blocked(reason);
  const refusal = plan.status === "ready" ? adoptPlan(director, plan) : plan;
  if (refusal) stopOrBlock(director, refusal, phase);
  else if (plan.status === "ready") setPath(director, plan.path ?? []);
}

/** Drops the steps that were planned in the old world. Answers the stop that waited for them. */
function dropFootwork(director: Director): StopRequest | null {
  const { execution, walkingStop } = director;
  const stop = execution.walkRecovery?.stop ?? execution.headingTurn?.stop ?? walkingStop;
  const replaced = execution.landing?.replacement ? { next: director.desired } : null;
  execution.landing = null;
  execution.headingTurn = null;
  execution.walkRecovery = null;
  director.walkingStop = null;
  return stop ?? replaced;
}

function goOnAfoot(director: Director, reason: string, phase: string): void {
  const { execution } = director;
  const stop = dropFootwork(director);
  releaseGroundedPose(director);
  if (execution.seatTailEgress) {
    execution.actionPlan = fallBackOnStanding(director);
    setPath(director, execution.path);
  } else if (stop || execution.grounding) {
    // The old plan stays on record, so that a walk that resumes after the stop is planned again.
    fallBackOnStanding(director);
  } else if (execution.path.length) replanOrStop(director);
  else admitAgain(director, reason, phase);
  if (stop) startStopOrBlock(director, stop);
}

function leaveFurniture(director: Director, reason: string, phase: string): void {
  const { execution } = director;
  const { transition } = execution;
  execution.actionPlan = null;
  if (phase === "exit") return;
  const shown = captureVisiblePose(director);
  retireContact(director, { status: "unsupported", reason, phase }, shown, transition ?? undefined);
}

function validatePlan(director: Director): void {
  const { execution, current, clock } = director;
  const plan = execution.actionPlan;
  if (plan?.status !== "ready") return;
  // No frame can be sampled on a stale plan, so a new geometry doesn't wait for its turn.
  if (clock < director.contextCheck && plan.geometryRevision === geometryRevision(director)) return;
  director.contextCheck = clock + VALIDATION_SECONDS;
  const phase = actionPhase(execution);
  const stopping = execution.grounding || director.walkingStop;
  const reason = staleReason(director, stopping ? current!._session.prepared : plan, phase);
  if (!reason) return;

  if (ownerFailure(reason)) {
    setPath(director, []);
    rejectAction(director, { reason }, phase);
    retireOwner(director, reason);
  } else if (!openSessionOf(director)) execution.actionPlan = null;
  else {
    cancelPreparations(director, reason);
    if (execution.anchor || execution.transition) leaveFurniture(director, reason, phase);
    else goOnAfoot(director, reason, phase);
  }
}

/** Holds the running plan against the world. Answers a frame if the resident can't go on. */
export function revalidate(director: Director): FrameState | null {
  validatePlan(director);
  const { path, pathRevision, blocked: halted } = director.execution;
  const isOutdated = path.length > 0 && pathRevision !== geometryRevision(director);
  if (isOutdated && !halted) replanOrStop(director);
  const block = director.execution.blocked;
  return retiredFrame(director) ?? (block && blockedFrame(director, block.reason));
}
