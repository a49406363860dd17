import { blocked } from "../../body/pose/verdict.ts";
import { retireContact } from "../contact/contact.ts";
import { type Director, geometryRevision, resolveRequest, staleReason } from "../director-state.ts";
import type { FrameState } from "../director-types.ts";
import { cancelPreparations, ownerFailure, retireOwner } from "../retirement.ts";
import { rejectAction } from "../sessions/refusals.ts";
import { createSessionAnchor } from "../sessions/session-values.ts";
import { replanWalkingPath, setPath, stopOrBlock } from "../walking/walking-paths.ts";
import { actionPhase, blockedFrame, retiredFrame } from "./frame-states.ts";
import { captureVisiblePose } from "./pose-checkpoints.ts";

const VALIDATION_SECONDS = 0.3;

function replanOrStop(director: Director, phase: string): void {
  const answer = replanWalkingPath(director);
  if (answer.status !== "ready") stopOrBlock(director, answer, phase);
}

function admitAgain(director: Director, reason: string, phase: string): void {
  const current = director.current!;
  const plan = resolveRequest(director, current) ?? blocked(reason);
  if (plan.status !== "ready") {
    stopOrBlock(director, plan, phase);
    return;
  }
  director.execution.actionPlan = plan;
  director.current = { ...current, anchor: createSessionAnchor(plan.anchor) };
  setPath(director, plan.path ?? []);
}

function validatePlan(director: Director): void {
  const { execution } = director;
  if (execution.actionPlan?.status !== "ready" || director.clock < director.contextCheck) return;
  director.contextCheck = director.clock + VALIDATION_SECONDS;
  const phase = actionPhase(execution);
  const reason = staleReason(director, execution.actionPlan, phase);
  if (!reason) return;

  cancelPreparations(director, reason);
  if (ownerFailure(reason)) {
    setPath(director, []);
    rejectAction(director, { reason }, phase);
    retireOwner(director, reason);
  } else if (execution.anchor) {
    const shown = captureVisiblePose(director);
    execution.actionPlan = null;
    execution.transition = null;
    retireContact(director, { status: "unsupported", reason, phase }, shown);
  } else if (execution.transition) execution.actionPlan = null;
  else {
    execution.landing = null;
    if (execution.path.length) replanOrStop(director, phase);
    else admitAgain(director, reason, phase);
  }
}

/** Holds the running plan against the world. Answers a frame if the resident can't go on. */
export function revalidate(director: Director): FrameState | null {
  validatePlan(director);
  const { path, pathRevision } = director.execution;
  if (path.length && pathRevision !== geometryRevision(director))
    replanOrStop(director, "approach");
  const block = director.execution.blocked;
  return retiredFrame(director) ?? (block && blockedFrame(director, block.reason));
}
