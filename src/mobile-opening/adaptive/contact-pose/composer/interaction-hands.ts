/** Both hands held on two points, such as the back of a chair. */
import { Vector3 } from "three";
import { SIDES } from "../../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { clamp } from "../../../../lib/numbers.ts";
import { type Limb, measureLimb, moveBone, worldPoint } from "../../../body/two-bone.ts";
import type { InteractionDiagnostic } from "../components.ts";
import type { MotionState } from "./motion-state.ts";

const DOWN = new Vector3(0, -1, 0);
/** By how much an arm is kept from being straight; metres. */
const ELBOW_SLACK = 0.012;

/** Each target goes to the nearer shoulder. */
function assign([left, right]: readonly (Limb | null)[], targets: readonly Vector3[]) {
  // Swapping makes sense only for two arms and two targets. Otherwise the targets keep their order
  // and pair with the sides by position.
  if (!left || !right || targets.length !== 2) return targets;
  // The summed distance from the left shoulder to the first target and from the right to the
  // second. The pairing with the smaller sum wins, and a tie keeps the given order.
  const way = ([first, second]: readonly Vector3[]) =>
    worldPoint(left.joints[0]).distanceTo(first) + worldPoint(right.joints[0]).distanceTo(second);
  const crossed = [...targets].reverse();
  return way(crossed) < way(targets) ? crossed : targets;
}

/** How far the shoulder must come down for the hand to reach. */
function dropFor({ joints, upper, lower }: Limb, target: Vector3): number {
  // With the sideways distance fixed, the arm's usable length gives the height it can span. For
  // 0.55 m of usable arm and 0.33 m sideways that is 0.44 m, so a shoulder 0.6 m above the target
  // must drop 0.16 m. The minimum of 0.002 keeps the root real when the target is too far
  // sideways.
  const { x, y, z } = worldPoint(joints[0]).sub(target);
  return y - Math.sqrt(Math.max(0.002, (upper + lower - ELBOW_SLACK) ** 2 - x * x - z * z));
}

/**
 * Leans the spine, lowers the pelvis if needed, replants the feet and only then reaches, since
 * each step moves the shoulders that the next one measures. Without hands or with no weight, just
 * the old diagnostic is cleared.
 */
export function holdInteraction({ character, body, parts, live }: MotionState): void {
  const { root, bones } = character;
  const frame = live.interactionFrame;
  live.interactionDiagnostic = null;
  if (!frame?.hands || !(frame.weight > 0)) return;
  const weight = Math.min(1, frame.weight);
  character.rotate("Spine", (frame.lean ?? 0) * weight);
  updateWorld(root);
  const arms = SIDES.map((side) =>
    measureLimb(bones, [`${side}Arm`, `${side}ForeArm`, `${side}Hand`]),
  );
  const targets = assign(arms, frame.hands);
  // Sides without a measurable arm or a target drop out here, so the rest needs no checks.
  const holds = SIDES.flatMap((side, at) =>
    arms[at] && targets[at] ? [{ side, arm: arms[at], target: targets[at] }] : [],
  );

  const found: InteractionDiagnostic = { maxError: 0, errors: {}, pelvisDrop: 0, footError: 0 };
  if (!frame.seated && bones.Hips) {
    // The arm that needs more decides. A negative drop means that both reach already and is
    // clamped to 0; the upper limit is a quarter of the body's height.
    const drop = Math.max(...holds.map(({ arm, target }) => dropFor(arm, target)));
    found.pelvisDrop = clamp(drop, 0, 0.25 * body.height) * weight;
    moveBone(bones.Hips, DOWN, found.pelvisDrop);
    const { floor = worldPoint(root).y, poseGeometry, footOffsets } = frame;
    // Lowering the hips took the feet down with them, so they are planted again. A seated body
    // skips all this, as its pelvis belongs to the seat.
    found.footError = parts.plantFeet(floor, poseGeometry, footOffsets);
  }
  for (const { side, arm, target } of holds) {
    // At partial weight the goal lies between the present hand and the target. The error below is
    // measured to this goal, so an unfinished blend doesn't count as a miss.
    const goal = worldPoint(arm.joints[2]).lerp(target, weight);
    parts.reach(side, goal, { poleY: 0.12 });
    const error = (found.errors[side] = worldPoint(arm.joints[2]).distanceTo(goal));
    found.maxError = Math.max(found.maxError, error);
  }
  live.interactionDiagnostic = found;
}
