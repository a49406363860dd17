/** Decides what a sampled frame rests on, and places the planning actor's root for it. */

import { blocked } from "../../../body/pose/verdict.ts";
import type { MotionFrame, TransitionPlan } from "../../contact-pose/motion-frame.ts";
import { roomFloor } from "../../contact-pose/room-floor.ts";
import type { PlanningWorld } from "../../planning-copy/presence-planning-world.ts";
import type { Refusal } from "../action-types.ts";
import type { ContextState } from "../context-state.ts";
import { diagnosticsOf } from "./binding.ts";
import type {
  AcceptedExecutionState,
  BoundSampler,
  PendingSample,
  SupportedReturn,
  Supports,
} from "./execution-state.ts";
import type { ExecutionTransition, SampleOptions, TransitionTime } from "./execution-types.ts";
import { placeRoot } from "./root-pose.ts";
import { beginExecutionStandingTurn } from "./standing-turns.ts";
import { executionTransition } from "./transitions.ts";

/** One sample, from the opening of its transaction on. */
export interface OpenSample {
  readonly state: ContextState;
  readonly session: BoundSampler;
  readonly pending: PendingSample;
  readonly options: SampleOptions;
  readonly phase: string;
  readonly frame: MotionFrame;
  readonly world: PlanningWorld;
  readonly replayed: AcceptedExecutionState | null;
  readonly returning: { row: SupportedReturn; progress: number } | null;
}

export interface StagedFrame {
  supports: Supports;
  timed?: { plan: TransitionPlan; time: TransitionTime };
}

const OFF_FURNITURE = ["free", "approach", "settle"];

export const isLanding = ({ landingWeight }: MotionFrame) => Number.isFinite(landingWeight);

function sourceTime(plan: TransitionPlan, transition: ExecutionTransition, progress: number) {
  const time = plan.sourceTimeAt?.(transition, progress) ?? {
    progress,
    complete: progress === 1,
    time: Number.isFinite(transition.t) ? transition.t : null,
  };
  if ("reason" in time) return time;
  const isValid = time.progress >= 0 && time.progress <= 1;
  return isValid ? Object.freeze({ ...time }) : blocked("execution-transition-source-time-invalid");
}

/** Lets the plan move the root along its path. */
function stageTransition(
  { session, options: { progress } }: OpenSample,
  transition: ExecutionTransition,
  plan: TransitionPlan | null,
  supports: Supports,
): StagedFrame | Refusal {
  if (!plan || progress == null || !Number.isFinite(progress)) {
    const diagnostics = diagnosticsOf(session.pair.motion);
    return blocked("execution-transition-unavailable", { diagnostics });
  }
  const isStanding = plan.role === "standing";
  if (isStanding && !plan.isCurrent?.()) {
    return blocked("execution-standing-transition-source-changed");
  }
  const time = sourceTime(plan, transition, progress);
  if ("reason" in time) return time;
  const weight = plan.sample(transition, time.progress);
  const plant = session.record.id === "plant" ? supports.anchor : null;
  const sampled = {
    progress: time.progress,
    entering: transition.entering,
    sourceTime: time,
    seatWeight: isStanding ? undefined : weight,
    contactAnchor: plan.contactAnchor ?? plan.seatAnchor ?? plant,
    support: plan.supportAt?.(time.progress) ?? null,
  };
  return { supports: { ...supports, transition: sampled }, timed: { plan, time } };
}

function stageTurn({ state, session, options, phase, frame }: OpenSample): StagedFrame | Refusal {
  if (phase !== "departure-turn" || options.transition || frame.transition || isLanding(frame)) {
    return blocked("execution-standing-turn-phase-conflict");
  }
  const turn = beginExecutionStandingTurn(state, session, frame);
  if ("reason" in turn) return turn;
  const { root } = session.pair.actor;
  placeRoot(root, options.rootPose);
  if (!root.position.equals(turn.position)) {
    return blocked("execution-standing-turn-root-proposal-changed");
  }
  const standingTurn = Object.freeze({ progress: frame.standingTurn!.progress });
  return { supports: { anchor: null, floorAnchor: turn.floor, transition: null, standingTurn } };
}

function stageReplay({ cursor, context, restoreSession }: AcceptedExecutionState) {
  restoreSession();
  if (!cursor.restore()) return blocked("accepted-execution-state-restore-incomplete");
  const { anchor, floorAnchor, transition, standingTurn } = context;
  return { supports: { anchor, floorAnchor, transition, standingTurn } };
}

export function stageFrame(sample: OpenSample): StagedFrame | Refusal {
  const { state, session, options, phase, frame, replayed } = sample;
  if (replayed) return stageReplay(replayed);
  if (frame.standingTurn) return stageTurn(sample);

  const { actor, motion } = session.pair;
  const { transition } = options;
  const planned = transition && executionTransition(session, transition);
  if (planned && planned.status !== "ready") return planned;
  placeRoot(actor.root, options.rootPose);
  const floorAnchor = frame.floorAnchor ?? roomFloor(state.room);
  const supports = {
    anchor: frame.walking || OFF_FURNITURE.includes(phase) ? null : session.execution.anchor,
    floorAnchor,
    transition: frame.transition ?? null,
    standingTurn: null,
  };
  const staged =
    transition && planned
      ? stageTransition(sample, transition, planned.plan, supports)
      : { supports };
  if (isLanding(frame)) session.landing ||= motion.beginLanding(floorAnchor);
  return staged;
}
