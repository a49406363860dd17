import { settleReservation } from "../commands/furniture-reservation.ts";
import { arrivalWait } from "../contact/arrival-entry.ts";
import { landingFrame } from "../contact/landing-frame.ts";
import { transitionFrame } from "../contact/transition-frame.ts";
import { type Director, geometryRevision, mayWalk, sessionOf } from "../director-state.ts";
import type { FramePhase, FrameState, RoutineFrameState, SessionPhase } from "../director-types.ts";
import { dwell } from "../leisure/leisure.ts";
import { retirement, retireOwner } from "../retirement.ts";
import { type ActionSession, standsFree } from "../sessions/session-records.ts";
import { copiesOf } from "../sessions/session-values.ts";
import { prepareHeadingTurn } from "../walking/heading-turn.ts";
import { tickHeadingTurn } from "../walking/turn-frame.ts";
import { tickWalkRouteRecovery } from "../walking/walk-recovery.ts";
import { walkingFrame } from "../walking/walking-frame.ts";
import { bareBlockedFrame, blockedFrame, frameState, retiredFrame } from "./frame-states.ts";
import { freeFrame } from "./free-frame.ts";
import { adoptGroundedIdle, idleStaysOpen, rememberGroundedPose } from "./grounded-pose.ts";
import { tickManualReturn } from "./manual-return.ts";
import { revalidate } from "./plan-validation.ts";
import { releaseFrameCheckpoints } from "./pose-checkpoints.ts";
import { applyQueuedRequest } from "./request-application.ts";
import { endLongBlock } from "./way-out.ts";

/** Seconds that an ended session's pose is held before leisure. */
const HOLD_SECONDS = { manual: 18, other: 5 };

const SESSION_PHASES = {
  free: "grounded",
  approach: "approaching",
  settle: "settling",
  enter: "entering",
  exit: "exiting",
  contact: "contact",
  "departure-turn": "departure-turn",
} satisfies Partial<Record<FramePhase, SessionPhase>>;

function standingBlock(director: Director): FrameState | null {
  if (director.walkingStop?.record !== sessionOf(director)) director.walkingStop = null;
  const { walkingStop, execution } = director;
  const reason = (walkingStop?.blocked && walkingStop.reason) || execution.blocked?.reason;
  return reason ? blockedFrame(director, reason) : null;
}

/** Nothing is sampled for a session that has ended: its last pose stays until another begins. */
function holdEndedSession(director: Director, dt: number): FrameState | null {
  const ended = () => sessionOf(director)?.terminal && standsFree(director.execution);
  if (!ended()) return null;
  const seconds = director.current?.manual ? HOLD_SECONDS.manual : HOLD_SECONDS.other;
  if (!director.ambient) dwell(director, dt, seconds);
  if (!ended()) return null;
  director.execution.motionFrame = null;
  director.execution.sampleDiagnostics = null;
  return frameState(director, "free", { heldSupportedPose: true });
}

function heldTransition(director: Director): FrameState | null {
  const { transition, entryPreparation } = director.execution;
  if (transition?.seatBlocked) {
    const { revision, reason } = transition.seatBlocked;
    if (revision === geometryRevision(director)) return blockedFrame(director, reason);
    transition.seatBlocked = null;
  }
  return entryPreparation && arrivalWait(director);
}

function move(director: Director, dt: number, time: number): FrameState {
  const { execution } = director;
  const { walkRecovery, landing, transition } = execution;
  if (walkRecovery) return tickWalkRouteRecovery(director, walkRecovery, time);
  const walks = () => execution.path.length > 0 && mayWalk(director);
  if (!landing && !transition && walks()) prepareHeadingTurn(director);
  if (execution.blocked) return bareBlockedFrame(director, execution.blocked.reason);
  if (execution.headingTurn) return tickHeadingTurn(director, execution.headingTurn, dt, time);
  if (landing) return landingFrame(director, landing, dt, time);
  if (transition) return transitionFrame(director, transition, dt, time);
  return walks() ? walkingFrame(director, dt, time) : freeFrame(director, dt, time);
}

/** The order of these steps is the behaviour; the first that answers ends the frame. */
function tickFrame(director: Director, dt: number, time: number): FrameState {
  director.clock += dt;
  director.execution.elapsed += dt;
  if (!director.sessions.ownerCurrent()) retireOwner(director, "action-owner-changed");
  const { manualReturn } = director;
  const taken =
    retiredFrame(director) ??
    (manualReturn && tickManualReturn(director, manualReturn, dt, time)) ??
    applyQueuedRequest(director);
  if (taken) return taken;
  if (!director.current) return { moving: false, id: "idle" };
  const stopped = standingBlock(director) ?? revalidate(director);
  if (stopped) return stopped;
  adoptGroundedIdle(director);
  return holdEndedSession(director, dt) ?? heldTransition(director) ?? move(director, dt, time);
}

/** Other actions in place, and those on furniture, end only when a successor begins. */
function completesWhenFree(director: Director, { intent }: ActionSession): boolean {
  const { motionFrame, sampleFailure } = director.execution;
  if (!motionFrame || sampleFailure || idleStaysOpen(director)) return false;
  return Boolean(intent.destination || (intent.inPlace && intent.id === "idle"));
}

function recordPhase(director: Director, { phase, reason }: FrameState): void {
  const { sessions } = director;
  const record = sessionOf(director);
  if (!record || !phase) return;
  if (phase === "blocked") {
    const kind = retirement(director) ? "owner-retired" : "recovery-blocked";
    sessions.blocked(record, kind, reason!);
  } else if (phase === "waiting") {
    sessions.phase(record, "waiting", "waiting");
    record.reason = reason!;
  } else sessions.phase(record, SESSION_PHASES[phase]);
  if (phase !== "free") return;
  const { pendingOutcome } = record;
  if (pendingOutcome) sessions.finish(record, pendingOutcome.kind, pendingOutcome.reason);
  else if (completesWhenFree(director, record)) sessions.finish(record, "completed");
}

function report(director: Director, state: FrameState): RoutineFrameState {
  const { execution, context, motion } = director;
  const { motionFrame, sampleDiagnostics } = execution;
  const record = sessionOf(director);
  const source = context ? sampleDiagnostics : motion;
  const watering =
    motionFrame?.id === "plant" ? sampleDiagnostics?.adaptiveContactDiagnostic : null;
  return {
    ...state,
    session: director.sessions.snapshot(record),
    sessionId: record?.sessionId ?? null,
    terminal: record?.terminal ?? false,
    outcome: record?.outcome ?? null,
    motionFrame: state.waiting ? null : motionFrame,
    soundFrame: state.waiting ? null : (source?.soundFrame ?? null),
    contactDiagnostic: (context ? watering : motion.contactDiagnostic) ?? null,
    interactionDiagnostic: source?.interactionDiagnostic ?? null,
    poseDiagnostics: {
      ...sampleDiagnostics,
      ...copiesOf(execution, "arrivalPrediction", "arrivalHandoff"),
    },
  };
}

export function tick(director: Director, dt: number, time: number): RoutineFrameState {
  director.frameDt = dt;
  try {
    let state = tickFrame(director, dt, time);
    settleReservation(director);
    rememberGroundedPose(director, state);
    const reason = retirement(director) ?? director.execution.blocked?.reason;
    if (reason) state = { ...state, moving: false, phase: "blocked", blocked: true, reason };
    recordPhase(director, state);
    const reported = report(director, state);
    endLongBlock(director, state);
    return reported;
  } finally {
    releaseFrameCheckpoints(director);
  }
}
