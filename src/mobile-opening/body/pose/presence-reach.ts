import { Quaternion, Vector3 } from "three";
import { SIDES, type Side } from "../../../lib/game/character/character-rig.ts";
import {
  middleJoint,
  positionIn,
  updateWorld,
  worldRotation,
} from "../../../lib/game/character/rig-space.ts";
import type { MeasuredActor } from "../../../lib/game/character/skin-samples.ts";
import { clamp } from "../../../lib/numbers.ts";
import { UP } from "../standing.ts";
import { type Limb, measureLimb, setWorldRotation, solveLimb, worldPoint } from "../two-bone.ts";

export interface ReachOptions {
  /** "forearm" carries the hand along; otherwise it keeps its rotation in the world. */
  wristFrame?: "forearm" | "world";
  /** Lifts the elbow: 0 lets it hang, 1 holds it out level. */
  poleY?: number;
  /** A world height that the elbow stays above, where the arm allows. */
  minimumElbowY?: number;
}

/** Brings a wrist to a world point, or as near as it gets. Turns that arm's three bones only. */
export type Reach = (side: Side, target: Vector3, options?: ReachOptions) => void;

const LIFT_STEPS = 8;

const [shoulder, axis, pole, elbow] = Array.from({ length: 4 }, () => new Vector3());
const [facing, handRotation] = [new Quaternion(), new Quaternion()];

/** Swings the pole upwards until the elbow that it gives is high enough. */
function liftElbow({ joints, upper, lower }: Limb, target: Vector3, minimumY: number): void {
  axis.subVectors(target, worldPoint(joints[0], shoulder));
  const distance = clamp(axis.length(), Math.abs(upper - lower) + 1e-5, upper + lower - 1e-5);
  axis.normalize();
  const poleAt = (lift: number) => elbow.copy(pole).lerp(UP, lift);
  const isHigh = (lift: number) =>
    shoulder.y + middleJoint(upper, lower, distance, axis, poleAt(lift)).y >= minimumY;
  if (isHigh(0)) return;
  let [low, high] = [0, 1];
  for (let step = 0; step < LIFT_STEPS; step += 1) {
    const lift = (low + high) / 2;
    if (isHigh(lift)) high = lift;
    else low = lift;
  }
  pole.copy(poleAt(high));
}

export function createPresenceReach({ root, bones }: MeasuredActor): Reach {
  updateWorld(root);
  const [Left, Right] = SIDES.map((side) => {
    const arm = measureLimb(bones, [`${side}Arm`, `${side}ForeArm`, `${side}Hand`]);
    return arm && { arm, sign: Math.sign(positionIn(root, arm.joints[0]).x) };
  });
  const arms = { Left, Right };
  return (side, target, { wristFrame, poleY = 0, minimumElbowY } = {}) => {
    if (!arms[side]) return;
    const { arm, sign } = arms[side];
    const [first, , hand] = arm.joints;
    hand.updateWorldMatrix(true, false);
    worldRotation(hand, handRotation);
    worldRotation(root, facing);
    // The elbow of a hanging arm points back; as the hand rises it goes down and out.
    axis.subVectors(target, worldPoint(first, shoulder)).normalize();
    const rise = 1 - Math.max(0, -axis.y) ** 4;
    const out = 0.15 + rise * (0.3 + 0.5 * Math.max(0, axis.y)) + poleY;
    pole.set(sign * out, rise * (poleY - 1), 1.2 * rise * Math.max(0, axis.y) + 0.7 * rise - 1);
    pole.normalize().applyQuaternion(facing);
    if (minimumElbowY !== undefined) liftElbow(arm, target, minimumElbowY);
    solveLimb(arm, target, pole);
    if (wristFrame !== "forearm") setWorldRotation(hand, handRotation);
  };
}
