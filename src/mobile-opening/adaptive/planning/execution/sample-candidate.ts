/** Poses the planning actor for a staged frame, and has the pose judged. */
import { MathUtils } from "three";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { presenceHumanMotion } from "../../../../lib/game/human-motions.ts";
import type { FreeStandingDomain } from "../../../body/pose/presence-free-standing-support-policy.ts";
import { blocked } from "../../../body/pose/verdict.ts";
import { flatDistance } from "../../../body/standing.ts";
import type { PoseEvaluation } from "../../contact-pose/proof/pose-proof.ts";
import { isOpen } from "./binding.ts";
import type { ExecutionPoseContext, SupportedPose, Supports } from "./execution-state.ts";
import type { HeightCorrection } from "./execution-types.ts";
import type { OpenSample } from "./sample-frame.ts";
import { MAX_STANDING_LIFT, supportedReturnCurrent } from "./supported-poses.ts";

const MAX_GESTURE_SECONDS = 9;
/** Metres. */
const GESTURE_RADIUS = 0.03;
const MAX_CORRECTION = 0.014;
const MAX_CORRECTIONS = 3;

export interface JudgedPose {
  verdict: PoseEvaluation;
  context: ExecutionPoseContext;
  /** The pose over which a captured gesture is played, if this frame is one. */
  footing: SupportedPose | null;
  heightCorrection?: HeightCorrection;
}

/** Whether this is still the one sample that its session waits on. */
export const isAwaited = ({ state, session, pending }: OpenSample) =>
  pending.status === "pending" &&
  session.pending === pending &&
  session.sampleSequence === pending.sequence &&
  isOpen(state, session);

function gestureFooting(sample: OpenSample, supports: Supports): SupportedPose | null {
  const { state, session, phase, frame, returning } = sample;
  const clip = presenceHumanMotion(session.record.id)?.clip;
  const seconds = clip ? state.character.motionDuration(clip) : 0;
  if (!(seconds > 0 && seconds <= MAX_GESTURE_SECONDS) || phase !== "free") return null;
  if (supports.anchor || supports.transition || supports.standingTurn || frame.walking) return null;
  if (returning)
    return returning.progress < 1 && returning.row.allowStanding ? returning.row.target : null;
  return (frame.supportedPoseToken && state.supportedPoses.get(frame.supportedPoseToken)) || null;
}

function standingDomain({ state, session }: OpenSample, footing: SupportedPose) {
  const { position } = session.pair.actor.root;
  const supported = footing.rootPose.position;
  return {
    authorizedStandingMotion: true,
    sourceCurrent: state.owner.isCurrent() && footing.world.current(),
    rootInside: flatDistance(position, supported) <= GESTURE_RADIUS,
    rootFinite: [...position].every(Number.isFinite),
    rootFloorGap: position.y - (state.room.floorY ?? supported.y),
    rootDeltaY: position.y - supported.y,
    unsupportedSeconds: 0,
    correctionUsedY: 0,
  } satisfies FreeStandingDomain;
}

function poseContext(sample: OpenSample, supports: Supports): ExecutionPoseContext {
  const { state, session, phase, frame, world, replayed, returning } = sample;
  const { room, owner } = state;
  const { id } = session.record;
  const sampledId = returning ? "supported-pose-return" : (frame.id ?? id);
  return {
    id,
    sampledId: replayed?.context.sampledId ?? sampledId,
    requestToken: replayed?.context.requestToken ?? frame.requestToken ?? session.sessionId,
    phase,
    ...supports,
    room,
    root: room.geometryRoot,
    poseGeometry: room.actionGeometry,
    freeStandingSupport: null,
    current: () =>
      isAwaited(sample) &&
      owner.isCurrent() &&
      world.current() &&
      (!returning || supportedReturnCurrent(state, returning.row, { visible: true })),
  };
}

/** Judges one instant of the animation, with the root raised by so many metres in all. */
type Judge = (lift: number) => PoseEvaluation;

function judgeReturn(
  sample: OpenSample,
  context: ExecutionPoseContext,
  measure: (lift: number) => void,
): Judge {
  const { actor, motion } = sample.session.pair;
  const { row, progress } = sample.returning!;
  const weight = MathUtils.smoothstep(progress, 0, 1);
  const blend = row.poses.interpolateCandidates(row.from, row.target.proved.candidate, weight);
  if (!blend) return () => blocked("supported-return-pose-source-changed");
  return (lift) => {
    const pose = () => {
      if (!row.poses.applyCandidate(blend)) throw new Error("supported-return-pose-source-changed");
      actor.root.position.y += lift;
      updateWorld(actor.root);
      measure(Math.abs(lift));
    };
    return motion.evaluatePoseCandidate(pose, { context, commit: true });
  };
}

/** The only advance of the animation that a sample makes. */
function judgeFrame(
  { session, frame }: OpenSample,
  supports: Supports,
  context: ExecutionPoseContext,
  measure: (lift: number) => void,
): Judge {
  const { actor, motion } = session.pair;
  motion.animate({ ...frame, id: frame.id ?? context.id, ...supports });
  const { y } = actor.root.position;
  return (lift) => {
    if (lift) {
      actor.root.position.y = y + lift;
      updateWorld(actor.root);
    }
    measure(0);
    return motion.capturePoseCandidate(context);
  };
}

function askedCorrection(verdict: PoseEvaluation): number {
  const isAsked =
    verdict.status !== "ready" && verdict.reason === "free-standing-height-correction-required";
  return (isAsked && verdict.roles?.["floor-feet"]?.standingPolicy?.correctionY) || Number.NaN;
}

export function judgePose(sample: OpenSample, supports: Supports): JudgedPose {
  const { session, replayed, returning } = sample;
  const context = poseContext(sample, supports);
  const footing = gestureFooting(sample, supports);
  let rootDeltaY = 0;
  const measure = (correctionUsedY: number) => {
    if (!footing) return;
    const domain = { ...standingDomain(sample, footing), correctionUsedY };
    context.freeStandingSupport = domain;
    rootDeltaY = domain.rootDeltaY;
  };
  if (replayed) {
    const { candidate, requiredRoles } = replayed.proved;
    // The visible commit stamps the context, roles included, and compares with the candidate's stamp.
    context.requiredRoles = requiredRoles;
    const verdict = session.pair.motion.revalidatePlannedPose(candidate, { context });
    return { verdict, context, footing: null };
  }

  const judge = returning
    ? judgeReturn(sample, context, measure)
    : judgeFrame(sample, supports, context, measure);
  let verdict = judge(0);
  let lift = 0;
  const steps: number[] = [];
  while (footing && steps.length < MAX_CORRECTIONS) {
    const step = askedCorrection(verdict);
    if (!(Math.abs(step) <= MAX_CORRECTION) || Math.abs(rootDeltaY + step) > MAX_STANDING_LIFT)
      break;
    steps.push(step);
    lift += step;
    verdict = judge(lift);
  }
  if (!steps.length) return { verdict, context, footing };
  const status = verdict.status === "ready" ? "posed" : "unresolved";
  return {
    verdict,
    context,
    footing,
    heightCorrection: { status, proposalOnly: true, steps, rootDeltaY, animationAdvanced: false },
  };
}
