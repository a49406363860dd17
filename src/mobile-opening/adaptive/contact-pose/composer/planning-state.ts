/** Speculating on a planning composer: checkpoints of all that it knows, and transactions over them. */
import { blocked, newToken, type Token } from "../../../body/pose/verdict.ts";
import type { SeatConstraint } from "../anchors.ts";
import type { PresenceMotion } from "../motion-types.ts";
import { freshFrameState, type MotionState, type PlanningState } from "./motion-state.ts";
import { recordPose, retireOverlays } from "./visible-pose.ts";

const MODULES = [
  "bedUpper",
  "surfaceHead",
  "surfaceHands",
  "seatFeet",
  "seatBody",
  "seatSupport",
  "standingTurn",
  "bedEntry",
  "walkTerrain",
  "walkArms",
  "landing",
  "standingFloor",
  "adaptive",
  "bedLower",
  "measuredBed",
  "plantSkinSafety",
] as const;

const modulesOf = ({ parts }: MotionState) => MODULES.flatMap((name) => parts[name] ?? []);

function keepProgress({ constraints }: PlanningState, constraint?: SeatConstraint | null): void {
  if (!constraint || constraints.has(constraint)) return;
  const { visibleProgress } = constraint;
  constraints.set(
    constraint,
    Object.hasOwn(constraint, "visibleProgress") ? { visibleProgress } : {},
  );
}

/** To be called before a constraint's `visibleProgress` is written. */
export function recordConstraintProgress(state: MotionState, constraint: SeatConstraint): void {
  if (state.transaction) keepProgress(state.transaction.before, constraint);
}

export function capturePlanningState(state: MotionState): PlanningState | null {
  const { live, character } = state;
  const pose = state.planningOnly ? state.poseSession.capture() : null;
  if (!pose) return null;
  const kept: PlanningState = {
    pose,
    modules: modulesOf(state).map((module) => ({ module, token: module.captureState() })),
    constraints: new Map(),
    ledger: state.ledger.slice(),
    live: { ...live },
    seatBodyDiagnostic: character.seatBodyDiagnostic,
  };
  const { lastSeat, standingSeat, seatLastVisible, contactFrame: frame } = live;
  const seats = [lastSeat, standingSeat?.anchor, seatLastVisible?.anchor, frame?.anchor];
  for (const seat of [...seats, frame?.transition?.contactAnchor]) {
    keepProgress(kept, seat?.seatConstraint);
  }
  return kept;
}

export function restorePlanningState(state: MotionState, kept?: PlanningState): boolean {
  const { character, poseSession } = state;
  const modules = modulesOf(state);
  if (!kept || !poseSession.canRestore(kept.pose)) return false;
  if (modules.length !== kept.modules.length) return false;
  if (kept.modules.some(({ module }, at) => module !== modules[at])) return false;
  const restored = kept.modules.map(({ module, token }) => module.restoreState(token));
  for (const [constraint, progress] of kept.constraints) {
    // A constraint that never ran may be a plan's, and frozen.
    if (Object.isFrozen(constraint)) continue;
    delete constraint.visibleProgress;
    Object.assign(constraint, progress);
  }
  state.ledger.set(kept.ledger);
  Object.assign(state.live, kept.live);
  if (kept.seatBodyDiagnostic) character.seatBodyDiagnostic = kept.seatBodyDiagnostic;
  else delete character.seatBodyDiagnostic;
  return poseSession.restore(kept.pose) && restored.every(Boolean);
}

export function releasePlanningState({ poseSession }: MotionState, kept?: PlanningState): boolean {
  if (!kept) return false;
  for (const { module, token } of kept.modules) module.releaseState(token);
  return poseSession.release(kept.pose);
}

export function beginPlanningTransaction(state: MotionState): Token | null {
  if (state.transaction) return null;
  state.parts.walkTerrain.checkAcceptedSupportSource();
  const before = capturePlanningState(state);
  if (!before) return null;
  state.transaction = { token: newToken(), before, walkSupport: null };
  return state.transaction.token;
}

function acceptPending({ parts, poseSession, transaction }: MotionState): boolean {
  const { bedEntry, seatSupport, measuredBed, walkTerrain, standingTurn } = parts;
  const owners = [bedEntry, seatSupport, measuredBed];
  if (!poseSession.isCurrent() || !owners.every((owner) => !owner || owner.acceptPending())) {
    return false;
  }
  walkTerrain.acceptHandoff();
  const stance = transaction?.walkSupport;
  const holds = stance?.context.current?.() === true && stance.turn === standingTurn.diagnostic;
  if (holds && stance.token) walkTerrain.acceptStandingSupport(stance.token);
  return true;
}

function finishTransaction(state: MotionState, token: Token, accept: boolean): boolean {
  if (state.transaction?.token !== token) return false;
  const { before } = state.transaction;
  try {
    if (accept && acceptPending(state)) return true;
    return restorePlanningState(state, before) && !accept;
  } finally {
    releasePlanningState(state, before);
    state.transaction = null;
  }
}

export const acceptPlanningTransaction = (state: MotionState, token: Token) =>
  finishTransaction(state, token, true);

export const rejectPlanningTransaction = (state: MotionState, token: Token) =>
  finishTransaction(state, token, false);

/** Forgets all but the pose. */
export function resetPlanningState(
  state: MotionState,
): ReturnType<PresenceMotion["resetPlanningState"]> {
  const { parts, live, poseSession } = state;
  if (!state.planningOnly) return blocked("planning-reset-requires-isolated-owner");
  if (state.transaction) return blocked("planning-reset-pending-transaction");
  const pose = poseSession.capture();
  if (!pose) return blocked("planning-reset-source-unavailable");
  retireOverlays(state);
  parts.standingFloor.reset();
  parts.landing.clear();
  const { walkTerrain, walkArms, bedUpper, seatBody, surfaceHead, surfaceHands } = parts;
  const solvers = [walkTerrain, walkArms, bedUpper, seatBody, surfaceHead, surfaceHands];
  for (const solver of [...solvers, parts.seatSupport, parts.standingTurn, parts.bedEntry]) {
    solver?.reset();
  }
  // The mixer may play on, so what it sampled is kept.
  Object.assign(live, freshFrameState(live.bedLowerEnabled), { sampled: live.sampled });
  const isRestored = poseSession.restore(pose);
  poseSession.release(pose);
  recordPose(state);
  if (!isRestored) return blocked("planning-reset-source-changed");
  return { status: "ready", clockScope: "caller-owned-isolated-mixer" };
}
