/** One frame of a turn on the spot, and the way back out of a footstep that is refused. */
import type { Vector3 } from "three";
import { clamp } from "../../../../lib/numbers.ts";
import type { DepartureTurn } from "../../../room-model/presence-route-pose-avoidance.ts";
import { samplePresenceStandingTurnQuaternion } from "../../contact-pose/standing/turn-recipe.ts";
import { type Director, diagnostic, sessionOf } from "../director-state.ts";
import type { FrameState } from "../director-types.ts";
import { animateFrame, interruption } from "../frame/execution-frame.ts";
import { blockWithFrame, frameState, retiredFrame } from "../frame/frame-states.ts";
import {
  captureVisiblePose,
  restoreVisiblePose,
  type VisiblePoseCheckpoint,
} from "../frame/pose-checkpoints.ts";
import type { Finding } from "../ports.ts";
import { block, openRecoveryHistory, releaseRecoveryHistory, retireOwner } from "../retirement.ts";
import { AcceptedStateHistory } from "../sessions/accepted-state-history.ts";
import { rejectAction } from "../sessions/refusals.ts";
import type { HeadingTurn, StopRequest } from "../sessions/session-records.ts";
import { currentRoute, setPath } from "./path.ts";
import { recoverRejectedWalk } from "./replanning.ts";
import { isRefusal, replayFrame, vetoEdge } from "./walk-recovery.ts";
import { startStopOrBlock } from "./walking-stop.ts";

/** However late a frame is, a footstep takes at least so many. */
const FRAMES_PER_FOOTSTEP = 6;

interface Step {
  readonly director: Director;
  readonly turn: HeadingTurn;
  readonly previous: VisiblePoseCheckpoint;
  readonly time: number;
}

const turningFrame = ({ director: { reducedMotion }, time }: Step) =>
  ({ id: "walk", walking: false, speed: 0, dt: 0, time, reducedMotion }) as const;

/** Never across a footfall. The first frame proves the pose that the turn starts from. */
function advanceClock(turn: HeadingTurn, dt: number): { progress: number; last: boolean } {
  const { duration, stepDuration } = turn.recipe;
  const limit = turn.stopAt ?? 1;
  if (turn.sampled) {
    const footfall = (Math.floor(turn.t / stepDuration + 1e-9) + 1) * stepDuration;
    const asked = turn.t + clamp(dt, 0, stepDuration / FRAMES_PER_FOOTSTEP);
    turn.t = Math.min(limit * duration, footfall, asked);
  }
  const last = turn.t / duration >= limit - 1e-9;
  return { progress: last ? limit : turn.t / duration, last };
}

function endTurn(director: Director, turn: HeadingTurn, stop: StopRequest | null): void {
  releaseRecoveryHistory(director, turn.recoveryHistory);
  director.execution.headingTurn = null;
  if (stop) startStopOrBlock(director, stop);
}

/** Keeps the states of the current footstep only, so that the first has both feet on the floor. */
function rememberTurnState({ director, turn }: Step, progress: number): void {
  const footsteps = progress * turn.recipe.steps;
  if (Math.abs(footsteps - Math.round(footsteps)) <= 1e-8) {
    releaseRecoveryHistory(director, turn.recoveryHistory);
    turn.recoveryHistory = null;
  }
  const at = { progress, time: turn.t };
  const kept =
    turn.recoveryHistory?.record(director.execution.lastAcceptedSample, at) ??
    openRecoveryHistory(director, at);
  if (kept instanceof AcceptedStateHistory) turn.recoveryHistory = kept;
  else if (kept?.status === "blocked") retireOwner(director, kept.reason);
}

/** The walk's target, if the edge that the turn was for is now barred and worth going around. */
function rejectTurnRoute(step: Step, failure: Finding, progress: number): Vector3 | null {
  const { director, turn } = step;
  const { execution, root, room } = director;
  const { path, pathTarget } = execution;
  if (turn.stop || director.walkingStop || director.manualPreparation || !pathTarget) return null;
  const veto = vetoEdge(director, { from: turn.from, path }, failure, {
    session: sessionOf(director)!,
    actorRoot: root,
    geometry: room.actionGeometry,
    revision: execution.pathRevision,
    origin: turn.from,
    targetQuaternion: turn.q,
    recipe: turn.recipe,
    progress,
    native: diagnostic(director, "standingTurnDiagnostic") as DepartureTurn["native"],
  });
  return veto && pathTarget.clone();
}

function stoodOnTheFloor({ execution: { lastAcceptedSample: sample } }: Director): boolean {
  if (!sample || !["approach", "free", "settle"].includes(sample.context.phase ?? "")) return false;
  return sample.requiredRoles.some((role) => role === "walk-support" || role === "floor-feet");
}

function refusedPose(step: Step, failure: Finding, progress: number): FrameState {
  const { director, turn, previous } = step;
  const { execution } = director;
  const reason = failure.reason ?? "standing-turn-unsupported";
  if (turn.recoveryHistory?.canReplay) {
    turn.reversal = { failure: reason, retryTarget: rejectTurnRoute(step, failure, progress) };
    restoreVisiblePose(previous);
    return frameState(director, "departure-turn", { recovering: true });
  }
  if (restoreVisiblePose(previous) && !turn.sampled && stoodOnTheFloor(director)) {
    rejectAction(director, failure, "departure-turn");
    execution.headingTurn = null;
    if (recoverRejectedWalk(director, failure)) {
      return frameState(director, "settle", { recovering: true, reason });
    }
    execution.headingTurn = turn;
  }
  return blockWithFrame(director, "unsupported-frame", reason);
}

function turnOn(step: Step, dt: number): FrameState {
  const { director, turn, previous } = step;
  const { execution, root } = director;
  const { key, recipe, fromQ, q: targetQuaternion, parentWorld, floorAnchor } = turn;
  const { progress, last } = advanceClock(turn, dt);
  root.position.copy(turn.from);
  root.quaternion.copy(samplePresenceStandingTurnQuaternion(recipe, fromQ, progress, parentWorld));
  const standingTurn = { key, progress, targetQuaternion, floorAnchor };
  animateFrame(
    director,
    { ...turningFrame(step), floorAnchor, standingTurn },
    { previous, phase: "departure-turn" },
  );
  const interrupted = interruption(director, previous);
  if (interrupted) return interrupted;
  const found = execution.sampleFailure ?? diagnostic(director, "standingTurnDiagnostic");
  if (isRefusal(found)) return refusedPose(step, found, progress);

  turn.sampled = true;
  if (last) endTurn(director, turn, turn.stop);
  else rememberTurnState(step, progress);
  const goingOn = last ? "approach" : "departure-turn";
  return frameState(director, execution.grounding ? "settle" : goingOn, { moving: true });
}

type Reversal = NonNullable<HeadingTurn["reversal"]>;

const retryStop = (director: Director, { failure, retryTarget }: Reversal): StopRequest => ({
  arrival: true,
  onReady(result) {
    const ready = result.status === "ready";
    const route = ready && retryTarget ? currentRoute(director, retryTarget) : [];
    if (route.length) setPath(director, route, retryTarget);
    else block(director, "unsupported-frame", ready ? failure : result.reason);
  },
});

/** Shows only poses that this footstep has shown before; no clock is run backwards. */
function turnBack(step: Step, reversal: Reversal): FrameState {
  const { director, turn, previous } = step;
  const { execution } = director;
  const history = turn.recoveryHistory;
  const next = history?.next();
  if (!history || next?.status !== "ready") {
    return blockWithFrame(
      director,
      "recovery-blocked",
      next?.reason ?? "turn-recovery-unavailable",
    );
  }
  const { checkpoint, progress, time } = next.frame;
  const ended = replayFrame(director, turningFrame(step), {
    phase: "departure-turn",
    progress,
    replayCheckpoint: checkpoint,
    previous,
  });
  if (ended) return ended;
  turn.t = time;
  const advanced = history.advance(checkpoint);
  if (advanced.status === "blocked") retireOwner(director, advanced.reason);
  else if (advanced.status === "done") {
    endTurn(director, turn, turn.stop ?? retryStop(director, reversal));
  }
  const phase = execution.grounding ? "settle" : "departure-turn";
  return retiredFrame(director) ?? frameState(director, phase, { moving: true, recovering: true });
}

export function tickHeadingTurn(
  director: Director,
  turn: HeadingTurn,
  dt: number,
  time: number,
): FrameState {
  const previous = captureVisiblePose(director);
  if (!previous) return retiredFrame(director)!;
  const step = { director, turn, previous, time };
  return turn.reversal ? turnBack(step, turn.reversal) : turnOn(step, dt);
}
