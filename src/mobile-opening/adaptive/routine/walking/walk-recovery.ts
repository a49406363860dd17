/**
 * A step that is refused in mid-air is taken back, frame by frame, to where both feet stood; the walk
 * then goes on around the edge that it was on.
 */
import { Quaternion, Vector3 } from "three";
import { placeAt } from "../../../../lib/game/character/character-pose.ts";
import { flatDistance } from "../../../body/standing.ts";
import {
  createRoutePoseAvoidance,
  type DepartureTurn,
  type EdgeRefusal,
  type RoutePoseAvoidance,
} from "../../../room-model/presence-route-pose-avoidance.ts";
import type { MotionFrame } from "../../contact-pose/motion-frame.ts";
import {
  activityOf,
  type Director,
  openSessionOf,
  resolveRequest,
  staleReason,
} from "../director-state.ts";
import type { FrameState } from "../director-types.ts";
import { animateFrame, type FrameStep, sampleWaiting } from "../frame/execution-frame.ts";
import { blockWithFrame, frameState, retiredFrame } from "../frame/frame-states.ts";
import {
  captureVisiblePose,
  restoreVisiblePose,
  type VisiblePoseCheckpoint,
} from "../frame/pose-checkpoints.ts";
import type { ExecutionPhase, Finding } from "../ports.ts";
import {
  block,
  openRecoveryHistory,
  releaseRecoveryHistory,
  retirement,
  retireOwner,
} from "../retirement.ts";
import { AcceptedStateHistory, HISTORY_LIMIT } from "../sessions/accepted-state-history.ts";
import { clearQueue } from "../sessions/request-queue.ts";
import { dropRequest, markReplaced } from "../sessions/requests.ts";
import type { StopRequest, WalkRecovery } from "../sessions/session-records.ts";
import { currentRoute, setPath } from "./path.ts";
import { startStopOrBlock } from "./walking-stop.ts";

export const isRefusal = (found: Finding | null): found is Finding =>
  ["unsupported", "unreachable", "blocked"].includes(found?.status ?? "");

/** The first waypoint that lies anywhere else than `from`. */
export const nextWaypoint = (from: Vector3, path: readonly Vector3[]) =>
  path.find((point) => flatDistance(from, point) > 1e-6);

export function rememberWalkState(director: Director): void {
  const { execution } = director;
  const sample = execution.lastAcceptedSample;
  if (!sample) return;
  // A walking pose is proved on one foot only; its solver knows when both are down.
  const terrain: Finding | null | undefined = sample.diagnostics.walkTerrainDiagnostic;
  if (terrain?.swing === null) {
    releaseRecoveryHistory(director, execution.walkHistory);
    const opened = openRecoveryHistory(director, { progress: 0, time: 0 });
    // A sample that others have followed can't be kept; the step then goes without a history.
    execution.walkHistory = opened instanceof AcceptedStateHistory ? opened : null;
    return;
  }
  const history = execution.walkHistory;
  if (!history) return;
  const { count } = history.snapshot;
  const kept = history.record(sample, { progress: count / HISTORY_LIMIT, time: count });
  if (kept.status === "blocked") retireOwner(director, kept.reason);
}

function routeAvoidance(director: Director): RoutePoseAvoidance | null {
  const { character, room, execution } = director;
  const session = openSessionOf(director);
  if (!session) return null;
  const current = () =>
    !retirement(director) &&
    openSessionOf(director) === session &&
    !staleReason(director, session.prepared, "approach");
  execution.walkAvoidance ??= createRoutePoseAvoidance({ character, room, session, current });
  return execution.walkAvoidance;
}

/** Asks for the edge ahead of `from` to be barred, on the evidence of the frame just refused. */
export function vetoEdge(
  director: Director,
  { from, path }: { from: Vector3; path: readonly Vector3[] },
  failure: Finding,
  turn?: DepartureTurn,
): { avoidance: RoutePoseAvoidance; rejections: number } | null {
  const to = nextWaypoint(from, path);
  const refused = director.execution.sampleDiagnostics?.executionRoot;
  const avoidance = to && refused && routeAvoidance(director);
  if (!avoidance) return null;
  const proposedRoot = new Vector3().fromArray(refused.proposed);
  const heading = new Quaternion().fromArray(refused.proposedQuaternion);
  const veto = avoidance.reject({
    from,
    to,
    proposedRoot,
    heading,
    failure: failure as EdgeRefusal["failure"],
    turn,
  });
  return veto.status === "ready" ? { avoidance, rejections: veto.rejections } : null;
}

/** False leaves everything as it was. */
export function beginWalkRouteRecovery(
  director: Director,
  failure: Finding,
  { rootPose, path }: VisiblePoseCheckpoint,
): boolean {
  const { execution } = director;
  const { walkHistory: history, pathTarget } = execution;
  if (director.walkingStop || execution.walkRecovery) return false;
  if (!history?.canReplay || !pathTarget) return false;
  const veto = vetoEdge(director, { from: rootPose.position, path }, failure);
  if (!veto) return false;
  const { avoidance, rejections } = veto;
  const reason = failure.reason ?? "unsupported-walk-frame";
  execution.walkRecovery = { history, target: pathTarget.clone(), reason, avoidance, stop: null };
  execution.walkHistory = null;
  execution.sampleFailure = null;
  execution.blocked = null;
  execution.sampleDiagnostics = {
    ...execution.sampleDiagnostics,
    navigationRecovery: { status: "replaying-accepted-step", rejections, reason },
  };
  return true;
}

function takeQueuedRequest(director: Director): StopRequest | null {
  const next = director.request;
  if (!next) return null;
  clearQueue(director);
  markReplaced(director, next);
  return { next };
}

function handOver(director: Director, stop: StopRequest): void {
  const { execution, root } = director;
  execution.walkAvoidance?.dispose();
  execution.walkAvoidance = null;
  const { next } = stop;
  // A floor command was admitted in mid-swing; furniture is planned from its own departure.
  if (next?._session && next.destination && !next.anchor) {
    const plan = resolveRequest(director, next);
    if (plan?.status !== "ready") {
      const reason = plan?.reason ?? "no-safe-route";
      dropRequest(director, next, "rejected", reason);
      block(director, "recovery-blocked", reason);
      return;
    }
    next._session.prepared = plan;
    next._session.origin = root.position.clone();
  }
  startStopOrBlock(director, stop);
}

function endRecovery(director: Director, recovery: WalkRecovery): void {
  const { execution } = director;
  releaseRecoveryHistory(director, recovery.history);
  execution.walkRecovery = null;
  execution.walkSpeed = 0;
  const stop = recovery.stop ?? takeQueuedRequest(director);
  if (stop) {
    handOver(director, stop);
    return;
  }
  const route = currentRoute(director, recovery.target);
  if (route.length) setPath(director, route, recovery.target);
  else block(director, "unsupported-frame", recovery.reason);
}

/** Shows a state that was accepted before. Answers how the frame ends if it can't be shown. */
export function replayFrame(
  director: Director,
  frame: MotionFrame,
  step: FrameStep & { previous: VisiblePoseCheckpoint },
): FrameState | null {
  animateFrame(director, frame, step);
  const waiting = sampleWaiting(director, step.previous);
  if (waiting) return waiting;
  const failure = retirement(director) ?? director.execution.sampleFailure?.reason;
  if (!failure) return null;
  restoreVisiblePose(step.previous);
  return blockWithFrame(director, "recovery-blocked", failure);
}

export function tickWalkRouteRecovery(
  director: Director,
  recovery: WalkRecovery,
  time: number,
): FrameState {
  const { root, reducedMotion } = director;
  const previous = captureVisiblePose(director);
  const next = recovery.history.next();
  if (!previous || next.status !== "ready" || !next.frame.rootPose) {
    const reason = retirement(director) ?? next.reason ?? "walk-recovery-source-unavailable";
    return blockWithFrame(director, "recovery-blocked", reason);
  }
  const { rootPose, checkpoint, progress, phase } = next.frame;
  placeAt(root, rootPose);
  const ended = replayFrame(
    director,
    { id: activityOf(director), walking: true, speed: 0, dt: 0, time, reducedMotion },
    {
      phase: (phase ?? "approach") as ExecutionPhase,
      progress,
      replayCheckpoint: checkpoint,
      previous,
    },
  );
  if (ended) return ended;
  const advanced = recovery.history.advance(checkpoint);
  if (advanced.status === "blocked") retireOwner(director, advanced.reason);
  else if (advanced.status === "done") endRecovery(director, recovery);
  return (
    retiredFrame(director) ?? frameState(director, "approach", { moving: true, recovering: true })
  );
}
