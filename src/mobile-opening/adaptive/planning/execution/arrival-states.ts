/** The accepted last frame of a landing, kept as the source from which a seat entry is predicted. */
import { type AnimationAction, type Object3D, Vector3 } from "three";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { blocked } from "../../../body/pose/verdict.ts";
import type { Refusal } from "../action-types.ts";
import type { ContextState, HeldPlanningActor } from "../context-state.ts";
import { staleIn } from "../validation.ts";
import { captureAcceptedExecutionState, latestSample } from "./accepted-states.ts";
import { captureCursor } from "./binding.ts";
import type { ExecutionArrivalState } from "./execution-state.ts";
import type { ArrivalInspection, Handle, InSession } from "./execution-types.ts";

/** It never qualifies a seat or a way into one. */
const SOURCE_ONLY = {
  status: "ready",
  kind: "actual-accepted-landing-source/v1",
  wholePoseCertificate: false,
  entryQualified: false,
} as const;

export function captureExecutionArrivalState(
  state: ContextState,
  sampled: object,
  { sessionId }: InSession,
) {
  const owner = latestSample(state, sampled, sessionId)?.proved.arrivalOwner;
  if (!owner) return blocked("execution-arrival-not-current-accepted-landing");
  const captured = captureAcceptedExecutionState(state, sampled, { sessionId });
  if (captured.status !== "ready") return captured;
  const { checkpoint } = captured;
  const saved = state.acceptedStates.get(checkpoint)!;
  const token = state.arrivals.issue({
    session: saved.session,
    checkpoint,
    saved,
    epoch: saved.session.acceptedStateEpoch,
    owner,
    selections: new WeakMap(),
    consumerBusy: false,
  });
  return { ...SOURCE_ONLY, token };
}

/** Usable only while the resident shows the landed pose and its session has not moved on. */
export function arrivalState(
  state: ContextState,
  token: Handle,
  sessionId: InSession["sessionId"],
): ExecutionArrivalState | Refusal {
  const arrival = state.arrivals.get(token);
  const isHeld = arrival && state.acceptedStates.has(arrival.checkpoint);
  if (!isHeld || arrival.session.sessionId !== sessionId) {
    return blocked("unowned-execution-arrival-state");
  }
  const { session, saved, epoch, owner } = arrival;
  const isUnmoved =
    !session.pending &&
    session.acceptedStateEpoch === epoch &&
    state.owner.authority.matches(saved.proved.evidence) &&
    owner.world.current() &&
    state.owner.source.current();
  if (!isUnmoved) return blocked("execution-arrival-source-or-cursor-changed");
  return staleIn(state, session.execution, "settle") ?? arrival;
}

const transformOf = ({ position, quaternion, scale }: Object3D) => ({
  p: position.toArray(),
  q: quaternion.toArray(),
  s: scale.toArray(),
});

function describeAction(action: AnimationAction) {
  const { time, timeScale, weight, enabled, paused } = action;
  return { clip: action.getClip().name, time, timeScale, weight, enabled, paused };
}

function describeActor({ actor, motion }: HeldPlanningActor) {
  const { root, model, bones, mixer, currentMotion, locomotion, libraryActions } = actor;
  updateWorld(root);
  const footAt = (name: string) => bones[name]?.getWorldPosition(new Vector3()).toArray();
  const actions = [...Object.values(locomotion), ...libraryActions.values()].map(describeAction);
  const landing = motion.landingDiagnostic;
  return {
    root: transformOf(root),
    model: transformOf(model),
    bones: Object.fromEntries(
      Object.entries(bones).map(([name, bone]) => [name, bone && transformOf(bone)]),
    ),
    feet: { Left: footAt("LeftFoot"), Right: footAt("RightFoot") },
    animation: { time: mixer.time, timeScale: mixer.timeScale, currentMotion, actions },
    native: {
      soundFrame: { ...motion.soundFrame },
      landing: landing ? { status: landing.status, progress: landing.progress } : null,
    },
  };
}

/** For diagnostics. The planning actor is left where it was. */
export function inspectExecutionArrivalState(
  state: ContextState,
  token: Handle,
  { sessionId }: InSession,
): ArrivalInspection | Refusal {
  const arrival = arrivalState(state, token, sessionId);
  if ("reason" in arrival) return arrival;
  const { session, saved, epoch, owner } = arrival;
  const caller = captureCursor(session);
  if (!caller) return blocked("execution-arrival-inspection-state-unavailable");
  const landed = saved.cursor.restore() && describeActor(session.pair);
  const isBack = caller.restore();
  caller.release();
  if (!isBack) return blocked("execution-arrival-inspection-rollback-incomplete");
  if (!landed) return blocked("execution-arrival-source-restore-incomplete");
  return {
    ...SOURCE_ONLY,
    sessionId: session.sessionId,
    epoch,
    targetKey: owner.targetKey,
    worldRevision: owner.world.revision,
    sourceFrame: { ...owner.frame },
    coverage: "complete-current-accepted-landing-pose-native-and-independent-animation-checkpoints",
    ...landed,
  };
}
