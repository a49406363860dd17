/** The timed pieces of an execution: the ways into and out of a contact, and the landing. */

import { blocked } from "../../../body/pose/verdict.ts";
import { createBedTransition } from "../../contact-pose/bed/bed-transition.ts";
import type { TransitionPlan } from "../../contact-pose/motion-frame.ts";
import { roomFloor } from "../../contact-pose/room-floor.ts";
import { measureSeatTransitionTiming } from "../../contact-pose/seat-transition.ts";
import type { Admitted, ExecutionSampling } from "../action-context-port.ts";
import type { Refusal } from "../action-types.ts";
import type { ContextState } from "../context-state.ts";
import { staleIn } from "../validation.ts";
import { diagnosticsOf, executionActor } from "./binding.ts";
import type { BoundSampler } from "./execution-state.ts";
import type { ExecutionTransition, TransitionDuration } from "./execution-types.ts";
import { placeRoot, standingQuaternion } from "./root-pose.ts";

type OptionsOf<Name extends keyof ExecutionSampling> = Parameters<ExecutionSampling[Name]>[1];

interface Planned {
  status: "ready";
  plan: TransitionPlan | null;
  transitionSource?: unknown;
}

function planTransition({ pair, record, execution }: BoundSampler, entering: boolean) {
  const { anchor } = execution;
  if (anchor && record.id === "plant" && anchor.entry?.role === "standing") {
    return pair.motion.planStandingActionTransition(anchor);
  }
  const plan = anchor && pair.motion.transitionPlan(anchor, record.id, entering);
  return plan && "reason" in plan ? plan : { status: "ready" as const, plan };
}

/** A new plan starts from the planning actor's root as it stands. */
export function executionTransition(
  session: BoundSampler,
  transition: ExecutionTransition,
): Planned | Refusal {
  const known = session.transitions.get(transition);
  if (known) return { status: "ready", plan: known };
  if (!session.pending) session.acceptedStateEpoch++;
  const made = planTransition(session, transition.entering);
  if (made.status === "ready" && made.plan) {
    session.transitions.set(transition, made.plan);
    session.pending?.createdTransitions.push(transition);
  }
  return made;
}

export function executionTransitionDuration(
  state: ContextState,
  prepared: Admitted,
  { sessionId, transition, rootPose }: OptionsOf<"executionTransitionDuration">,
): TransitionDuration | Refusal {
  const { entering } = transition;
  const session =
    staleIn(state, prepared, entering ? "enter" : "exit") ??
    executionActor(state, prepared, sessionId);
  if ("reason" in session) return session;
  const { actor } = session.pair;
  const { anchor, id } = session.execution;
  const standing = { standingQuaternion: standingQuaternion(rootPose?.quaternion) ?? undefined };
  const durationOf = (timed: { duration: number } | null | undefined, lack: string) =>
    timed ? { status: "ready" as const, duration: timed.duration } : blocked(lack);

  // Seats and beds are only measured: making their plans would begin a support owner.
  if (anchor?.contactTrajectory) {
    const timing = measureSeatTransitionTiming(actor, anchor, entering, standing);
    return durationOf(timing, "execution-transition-duration-unavailable");
  }
  if (anchor && id === "sleep") {
    const bed = createBedTransition(actor, actor.contactMeasurements!, anchor, entering, standing);
    return durationOf(bed, "execution-transition-unavailable");
  }
  const made = executionTransition(session, transition);
  if (made.status !== "ready") return made;
  placeRoot(actor.root, rootPose);
  const { plan, transitionSource = null } = made;
  if (!plan || !(plan.duration > 0)) {
    const role = anchor?.entry?.role ?? null;
    return blocked("execution-transition-producer-unavailable", { action: id, role });
  }
  return {
    status: "ready",
    duration: plan.duration,
    transitionRole: plan.role ?? null,
    transitionSchema: plan.schema ?? null,
    transitionSource,
  };
}

export function beginExecutionLanding(
  state: ContextState,
  prepared: Admitted,
  { sessionId, anchor, floorAnchor, rootPose }: OptionsOf<"beginExecutionLanding">,
) {
  const session = staleIn(state, prepared, "settle") ?? executionActor(state, prepared, sessionId);
  if ("reason" in session) return session;
  const { actor, motion } = session.pair;
  placeRoot(actor.root, rootPose);
  const floor = { ...anchor, ...roomFloor(state.room, floorAnchor) };
  if (floorAnchor?.poseGeometry && floorAnchor.poseGeometry !== floor.poseGeometry) {
    return blocked("execution-landing-world-changed");
  }
  if (!Number.isFinite(floor.floorY)) return blocked("execution-landing-floor-unavailable");
  session.acceptedStateEpoch++;
  session.landing = motion.beginLanding(floor);
  const diagnostics = diagnosticsOf(motion);
  return session.landing
    ? { status: "ready" as const, duration: motion.landingDuration, diagnostics }
    : blocked("execution-landing-unavailable", { diagnostics });
}
