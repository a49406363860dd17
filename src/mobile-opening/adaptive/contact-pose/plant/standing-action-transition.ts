/** The way into a standing action and out of it: a turn in steps if one is needed, then the reach. */
import type { Quaternion, Vector3 } from "three";
import { clamp } from "../../../../lib/numbers.ts";
import { blocked } from "../../../body/pose/verdict.ts";
import { smooth } from "../../../body/pose-curves.ts";
import { yawRotation } from "../../../body/standing.ts";
import { worldPoint } from "../../../body/two-bone.ts";
import type { ContactAnchor } from "../anchors.ts";
import type { TurnBeginning } from "../components.ts";
import type { MotionState } from "../composer/motion-state.ts";
import type { TransitionPlan } from "../motion-frame.ts";
import type { PresenceMotion } from "../motion-types.ts";
import {
  measurePresenceStandingTurn,
  type StandingTurnRecipe,
  samplePresenceStandingTurnQuaternion,
} from "../standing/turn-recipe.ts";
import { floorAtPlant } from "./plant-pose.ts";

const SCHEMA = "original-standing-action-v1";
const REACH_SECONDS = 1.1;

/**
 * Puts turn and reach on one timeline, split by seconds. With a turn of 0.9 the whole lasts 2.0:
 * progress 0.25 is 0.5 s, still turning with the body at 0; progress 0.725 is 1.45 s, the turn
 * done and the reach half way.
 */
function createPlan(state: MotionState, anchor: ContactAnchor, turn: StandingTurnRecipe) {
  const { root } = state.character;
  const duration = turn.duration + REACH_SECONDS;
  // Taken now and compared in isCurrent, so the plan lapses once the anchor's geometry changes.
  // Without poseGeometry both sides are undefined and the pose session alone decides.
  const revision = anchor.poseGeometry?.getRevision();

  function stageAt(progress: number) {
    const seconds = progress * duration;
    // Without steps the turn counts as done and its duration isn't divided by. At the end the body
    // is set to exactly 1, which the subtraction could miss by rounding.
    return {
      requestedPhase: seconds < turn.duration ? "turn" : "reach",
      turnProgress: turn.steps ? Math.min(1, seconds / turn.duration) : 1,
      bodyProgress: progress < 1 ? clamp((seconds - turn.duration) / REACH_SECONDS, 0, 1) : 1,
    };
  }

  return {
    role: "standing",
    schema: SCHEMA,
    duration,
    contactAnchor: anchor,
    isCurrent: () =>
      state.poseSession.isCurrent() && anchor.poseGeometry?.getRevision() === revision,
    supportAt: (progress) => ({ schema: SCHEMA, kind: "standing-action", ...stageAt(progress) }),
    sample({ from, to, fromQ, q }, progress) {
      const { turnProgress, bodyProgress } = stageAt(progress);
      const weight = smooth(bodyProgress);
      const turned = turn.steps
        ? samplePresenceStandingTurnQuaternion(turn, fromQ, turnProgress)
        : fromQ;
      // bodyProgress stays 0 during the turn, so the root keeps its place while it turns and moves
      // to its goal only with the reach.
      root.position.lerpVectors(from, to, weight);
      root.quaternion.slerpQuaternions(turned, q, weight);
      return weight;
    },
  } satisfies TransitionPlan;
}

/** From each foot's neutral place to where it stands, or to where a turn will leave it. */
function stanceOffsets(
  { character, body }: MotionState,
  facing: Quaternion,
  footprints: TurnBeginning["footprints"],
): Vector3[] {
  return body.legs.map(({ side, joints, target }) => {
    // Cloned because the subtractions below write into the vector, and the footprint belongs to
    // the turn.
    const ankle = footprints?.[side].position.clone() ?? worldPoint(joints[2]);
    return ankle.sub(character.root.position).sub(target.clone().applyQuaternion(facing)).setY(0);
  });
}

/** Starts from the root as it stands, so the way out has no turn. */
export function planStandingActionTransition(
  state: MotionState,
  anchor: ContactAnchor,
): ReturnType<PresenceMotion["planStandingActionTransition"]> {
  const { character, parts, live } = state;
  if (anchor.entry?.role !== "standing") return blocked("standing-action-entry-missing");
  const facing = anchor.quaternion ?? yawRotation(anchor.yaw);
  const turn = measurePresenceStandingTurn(character, character.root.quaternion, facing);
  const begun = turn.steps ? parts.standingTurn.begin(floorAtPlant(state, anchor), facing) : null;
  if (begun && begun.status !== "ready")
    return blocked(begun.reason ?? "standing-turn-unavailable");
  // Written after the last refusal, so a blocked plan leaves the earlier stance as it was. A turn
  // must have begun by now, since its footprints say where the feet will end.
  live.plantStance = { anchor, offsets: stanceOffsets(state, facing, begun?.footprints) };
  const transitionSource = turn.steps ? "stepping-turn-and-reach" : "reach";
  return { status: "ready", plan: createPlan(state, anchor, turn), transitionSource };
}
