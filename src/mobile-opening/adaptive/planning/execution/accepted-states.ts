/** Receipts about the sample that the resident shows, good only until anything moves on. */
import { Line3, Vector3 } from "three";
import { blocked } from "../../../body/pose/verdict.ts";
import { isFinitePoint } from "../../../body/standing.ts";
import { geometryRevision } from "../../contact-pose/room-floor.ts";
import type { Admitted } from "../action-context-port.ts";
import type { Refusal } from "../action-types.ts";
import type { ContextState } from "../context-state.ts";
import { recordOf, staleIn } from "../validation.ts";
import { captureCursor, captureSessionValues, isOpen, samplerOf } from "./binding.ts";
import type {
  AcceptedStateReceipt,
  Handle,
  InSession,
  RouteSuffixQuery,
} from "./execution-types.ts";
import { copyRootPose } from "./root-pose.ts";

/** Metres by which a stop may lie beside its route. */
const STOP_TOLERANCE = 0.003;

/** A sample that the action committed, if the resident shows it and nothing is pending. */
export function shownSample(
  state: ContextState,
  sampled: object | null,
  id: InSession["sessionId"],
) {
  const { session, pending } = (sampled && state.sampled.get(sampled)) || {};
  if (!session || session.sessionId !== id || !isOpen(state, session) || session.pending)
    return null;
  const proved = pending?.status === "accepted" && pending.proved;
  return proved && state.owner.authority.matches(proved.evidence)
    ? { session, pending, proved }
    : null;
}

/** Like `shownSample`, and the planning actor too must not have moved on since. */
export function latestSample(...query: Parameters<typeof shownSample>) {
  const shown = shownSample(...query);
  const isLatest =
    shown?.session.sampleSequence === shown?.pending.sequence &&
    shown?.session.acceptedStateEpoch === shown?.pending.acceptedEpoch;
  return isLatest ? shown : null;
}

export function captureAcceptedExecutionState(
  state: ContextState,
  sampled: object,
  { sessionId }: InSession,
): AcceptedStateReceipt | Refusal {
  const latest = latestSample(state, sampled, sessionId);
  if (!latest) return blocked("unowned-or-superseded-accepted-execution-sample");
  const { session, proved } = latest;
  const { phase, floorAnchor, transition, standingTurn } = proved.context;
  const stale = staleIn(state, session.execution, phase);
  if (stale) return stale;
  const cursor = captureCursor(session);
  if (!cursor) return blocked("accepted-execution-checkpoint-unavailable");
  const rootPose = copyRootPose(session.pair.actor.root);
  const checkpoint = state.acceptedStates.issue({
    session,
    cursor,
    restoreSession: captureSessionValues(session),
    standingTurn: session.standingTurn,
    proved,
    context: {
      ...proved.context,
      // A replay knows a turn by its floor.
      floorAnchor: standingTurn ? floorAnchor : floorAnchor && { ...floorAnchor },
      transition: transition && { ...transition },
    },
    rootPose,
  });
  return { status: "ready", checkpoint, phase, rootPose: copyRootPose(rootPose) };
}

export function releaseAcceptedExecutionState(
  { acceptedStates }: ContextState,
  checkpoint: Handle,
  { sessionId }: InSession,
) {
  const saved = acceptedStates.get(checkpoint);
  if (!saved || saved.session.sessionId !== sessionId) {
    return blocked("unowned-accepted-execution-state");
  }
  acceptedStates.delete(checkpoint);
  return saved.cursor.release()
    ? { status: "released" as const }
    : blocked("accepted-execution-state-release-incomplete");
}

/** The only time from which the director may advance or finish a transition. */
export function acceptedExecutionTransitionTime(
  state: ContextState,
  sampled: object,
  { sessionId }: InSession,
) {
  const latest = latestSample(state, sampled, sessionId);
  if (!latest?.proved.transitionTime) return null;
  const { context, transitionTime } = latest.proved;
  return staleIn(state, latest.session.execution, context.phase) ? null : transitionTime;
}

/** Lets a walk resume on the rest of its own route. It grants no new edge and no pose. */
export function validateExecutionRouteSuffix(
  state: ContextState,
  prepared: Admitted,
  { sessionId, lease, sample, from, path, revision }: RouteSuffixQuery,
) {
  const stale = staleIn(state, prepared, "approach");
  if (stale) return stale;
  const session = samplerOf(state, sessionId);
  if (!session || session.record !== recordOf(state, prepared) || session.execution !== lease) {
    return blocked("unowned-execution-route-suffix");
  }
  if (!latestSample(state, sample, sessionId)?.proved.standsOnFloor) {
    return blocked("execution-route-stop-not-current-accepted");
  }
  const route = session.admittedRoute;
  const offset = route.length - path.length;
  const isSame = (a: Vector3, b: Vector3) => isFinitePoint(a) && a.distanceTo(b) <= 1e-8;
  const isSuffix =
    path.length > 0 && offset >= 0 && path.every((point, at) => isSame(point, route[offset + at]));
  const isAtStop = isSame(from, state.character.root.position);
  if (revision !== geometryRevision(state.room) || !isAtStop || !isSuffix) {
    return blocked("execution-route-suffix-changed");
  }
  const [start, end] = [route[Math.max(0, offset - 1)], route[offset]];
  const nearest = start.equals(end)
    ? end
    : new Line3(start, end).closestPointToPoint(from, true, new Vector3());
  if (nearest.distanceTo(from) > STOP_TOLERANCE) {
    return blocked("execution-route-stop-outside-admitted-segment");
  }
  const scope = "same-session-current-source-admitted-route-suffix";
  return { status: "ready", scope, poseAdmission: false } as const;
}
