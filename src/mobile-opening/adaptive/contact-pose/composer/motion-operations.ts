/** A composer's routines, bound to its state. Tokens are held weakly: it is never disposed. */
import { blocked, newToken, type Token } from "../../../body/pose/verdict.ts";
import { consumePlanningVisibleAdoption } from "../../planning-copy/presence-planning-actor.ts";
import { type ContactAnchor, type FloorAnchor, seatLike } from "../anchors.ts";
import type { PlanningOperations, PoseOperations, PresenceMotion } from "../motion-types.ts";
import { planStandingActionTransition } from "../plant/standing-action-transition.ts";
import { createSeatTransition } from "../seat-transition.ts";
import { captureActualSeatArrivalFeet, planSeatArrivalFeet } from "./arrival-feet.ts";
import { bedTransitionPlan } from "./bed-layer.ts";
import { ensureContactProducer } from "./contact-producer.ts";
import type { MotionState, PlanningState, VisiblePose } from "./motion-state.ts";
import {
  acceptPlanningTransaction,
  beginPlanningTransaction,
  capturePlanningState,
  rejectPlanningTransaction,
  releasePlanningState,
  resetPlanningState,
  restorePlanningState,
} from "./planning-state.ts";
import {
  applyPlanningCalibration,
  capturePoseCandidate,
  commitPlannedPose,
  evaluatePoseCandidate,
  revalidatePlannedPose,
  showCapturedPose,
} from "./pose-candidates.ts";
import {
  captureVisiblePose,
  recordOwned,
  restoreVisiblePose,
  retireOverlays,
} from "./visible-pose.ts";

function createLocker<Value>() {
  const values = new WeakMap<Token, Value>();
  return {
    keep(value: Value | null): Token | null {
      if (!value) return null;
      const token = newToken();
      values.set(token, value);
      return token;
    },
    read: (token: Token) => values.get(token),
    take(token: Token): Value | undefined {
      const value = values.get(token);
      values.delete(token);
      return value;
    },
  };
}

export function planningOperations(state: MotionState): PlanningOperations {
  const { parts, planningOnly } = state;
  const checkpoints = createLocker<PlanningState>();
  return {
    captureActualSeatArrivalFeet: (...request) => captureActualSeatArrivalFeet(state, ...request),
    planSeatArrivalFeet: (...request) => planSeatArrivalFeet(state, ...request),
    acceptVisiblePoseAdoption(token) {
      if (!planningOnly || !consumePlanningVisibleAdoption(token, state.character)) {
        return blocked("planning-visible-adoption-source-changed");
      }
      parts.plantSkinSafety.recordControlledPoseScales();
      return { status: "ready" };
    },
    poseSurfaceHands(anchor) {
      if (!planningOnly) return blocked("hand-proposal-requires-isolated-owner");
      return parts.surfaceHands.apply(anchor);
    },
    ensureContactProducer: (action) => ensureContactProducer(state, action?.id),
    resetPlanningState: () => resetPlanningState(state),
    beginPlanningTransaction: () => beginPlanningTransaction(state),
    acceptPlanningTransaction: (token) => acceptPlanningTransaction(state, token),
    rejectPlanningTransaction: (token) => rejectPlanningTransaction(state, token),
    capturePlanningCheckpoint: () =>
      state.transaction ? null : checkpoints.keep(capturePlanningState(state)),
    restorePlanningCheckpoint: (token) => restorePlanningState(state, checkpoints.read(token)),
    releasePlanningCheckpoint: (token) => releasePlanningState(state, checkpoints.take(token)),
    revalidatePlannedPose: (...request) => revalidatePlannedPose(state, ...request),
  };
}

export function poseOperations(state: MotionState): PoseOperations {
  const { poseSession } = state;
  const checkpoints = createLocker<Token>();
  const visiblePoses = createLocker<VisiblePose>();
  return {
    capturePoseCandidate: (context) => capturePoseCandidate(state, context),
    evaluatePoseCandidate: (...request) => evaluatePoseCandidate(state, ...request),
    commitPlannedPose: (...request) => commitPlannedPose(state, ...request),
    captureExecutionCheckpoint: () => checkpoints.keep(poseSession.capture()),
    restoreExecutionCheckpoint: (key) => showCapturedPose(state, checkpoints.read(key)),
    releaseExecutionCheckpoint(key) {
      const pose = checkpoints.take(key);
      return pose !== undefined && poseSession.release(pose);
    },
    captureVisiblePose: () => visiblePoses.keep(captureVisiblePose(state)),
    restoreVisiblePose: (token) => restoreVisiblePose(state, visiblePoses.take(token)),
    resumeExternalPose() {
      if (!retireOverlays(state)) return false;
      state.live.mode = "";
      return true;
    },
    applyPlanningCalibration: (target) => applyPlanningCalibration(state, target),
  };
}

type Plan = ReturnType<PresenceMotion["transitionPlan"]>;

function seatTransitionPlan(
  { character, parts }: MotionState,
  anchor: ContactAnchor,
  entering: boolean,
): Plan {
  const supportOwner = parts.seatSupport;
  const needsSupport = (anchor.contactTrajectory?.version ?? 1) > 1;
  if (needsSupport) {
    const nativeBegin = supportOwner?.begin(anchor, entering);
    if (nativeBegin?.status !== "ready") {
      return { ...blocked(nativeBegin?.reason ?? "seat-support-unavailable"), nativeBegin };
    }
  }
  return createSeatTransition(character, parts.contact, anchor, entering, { supportOwner });
}

export function transitionPlan(
  state: MotionState,
  anchor: ContactAnchor,
  id: string,
  entering: boolean,
): Plan {
  if (id === "sleep") return bedTransitionPlan(state, anchor, entering);
  if (seatLike(id, anchor)) return seatTransitionPlan(state, anchor, entering);
  const standing =
    id === "plant" && anchor.plantContact && planStandingActionTransition(state, anchor);
  return standing && standing.status === "ready" ? standing.plan : null;
}

export function beginLanding({ parts, live }: MotionState, floor: FloorAnchor): boolean {
  const begun = parts.landing.begin(floor);
  live.landingBeginFailure = begun.status === "ready" ? null : begun;
  return !live.landingBeginFailure;
}

export function setBedLowerBodyEnabled(state: MotionState, value: boolean): boolean {
  const { bedLower } = state.parts;
  if (value && !(bedLower && state.flags.bedLowerContact)) return false;
  bedLower?.restore();
  bedLower?.clear();
  Object.assign(state.live, { combinedContactDiagnostic: null, bedLowerEnabled: value });
  recordOwned(state, bedLower);
  state.character.syncAppearance();
  return true;
}
