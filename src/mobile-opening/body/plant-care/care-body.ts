/** What the care pose knows of a body, and the two steps that fit its trunk to hand and feet. */
import { type Object3D, Quaternion, Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { SIDES } from "../../../lib/game/character/character-rig.ts";
import { positionIn, updateWorld } from "../../../lib/game/character/rig-space.ts";
import { clamp } from "../../../lib/numbers.ts";
import { UP } from "../standing.ts";
import { type Limb, measureLimb, moveBone, turnBone, worldPoint } from "../two-bone.ts";

export interface PlantedLeg extends Limb {
  /** In the root's frame. */
  ankle: Vector3;
}

export interface CareSkeleton {
  root: Object3D;
  hips: Object3D;
  height: number;
  legs: PlantedLeg[];
  rightArm: Limb;
  leftArm: Limb | null;
}

export { UP };

/** The share of the arm's length that the trunk counts on. */
const ARM_USE = 0.96;

/** From the neutral pose; null without hips or a right arm. */
export function measureCareSkeleton(
  actor: Pick<Character, "root" | "bones" | "height">,
): CareSkeleton | null {
  const { root, bones, height } = actor;
  updateWorld(root);
  const [leftArm, rightArm] = SIDES.map((side) =>
    measureLimb(bones, [`${side}Arm`, `${side}ForeArm`, `${side}Hand`]),
  );
  const legs = SIDES.flatMap((side) => {
    const leg = measureLimb(bones, [`${side}UpLeg`, `${side}Leg`, `${side}Foot`]);
    return leg ? [{ ...leg, ankle: positionIn(root, leg.joints[2]) }] : [];
  });
  return bones.Hips && rightArm
    ? { root, hips: bones.Hips, height, legs, rightArm, leftArm }
    : null;
}

/** A direction of the body's frame as a unit vector in the world. */
export const bodyDirection = ({ root }: CareSkeleton, x: number, y: number, z: number) =>
  new Vector3(x, y, z).transformDirection(root.matrixWorld);

/** A positive angle bows forward. */
export function bow(body: CareSkeleton, bone: Object3D | undefined, angle: number): void {
  if (bone) turnBone(bone, new Quaternion().setFromAxisAngle(bodyDirection(body, 1, 0, 0), angle));
}

const hipAboveAnkle = ({ root }: CareSkeleton, { joints, ankle }: PlantedLeg) =>
  worldPoint(joints[0]).sub(ankle.clone().applyMatrix4(root.matrixWorld));

export const reachOf = ({ rightArm }: CareSkeleton) => ARM_USE * (rightArm.upper + rightArm.lower);

/** The bow that brings the shoulder within reach; null when there is nothing to fit. */
function hingeTowards(body: CareSkeleton, target: Vector3, maxLean: number): number | null {
  const reach = reachOf(body);
  const pivot = worldPoint(body.hips);
  const axis = bodyDirection(body, 1, 0, 0);
  const shoulder = worldPoint(body.rightArm.joints[0]).sub(pivot);
  const goal = target.clone().sub(pivot);
  const [from, to] = [shoulder, goal].map((vector) => vector.clone().projectOnPlane(axis));
  const [a, b] = [from.length(), to.length()];
  if (a < 1e-7 || b < 1e-7 || shoulder.distanceTo(goal) <= reach) return null;
  const lateral = shoulder.dot(axis) - goal.dot(axis);
  const toward = Math.atan2(axis.dot(from.clone().cross(to)), from.dot(to));
  const cosine = (a * a + b * b + lateral * lateral - reach * reach) / (2 * a * b);
  const lean = Math.atan2(shoulder.dot(bodyDirection(body, 0, 0, 1)), shoulder.dot(UP));
  return clamp(toward - Math.acos(clamp(cosine, -1, 1)), 0, Math.max(0, maxLean - lean));
}

function slideTowards(body: CareSkeleton, target: Vector3, weight: number, maxShift: number) {
  const forward = bodyDirection(body, 0, 0, 1);
  const delta = target.clone().sub(worldPoint(body.rightArm.joints[0]));
  const along = delta.dot(forward);
  const spare = reachOf(body) ** 2 - (delta.lengthSq() - along * along);
  if (spare <= 0) return 0;
  const limits = body.legs.map((leg) => {
    const offset = hipAboveAnkle(body, leg);
    const ahead = offset.dot(forward);
    const room = ahead * ahead + (leg.upper + leg.lower - 0.01) ** 2 - offset.lengthSq();
    return room >= 0 ? Math.sqrt(room) - ahead : 0;
  });
  const limit = Math.max(0, Math.min(maxShift, ...limits));
  const shift = clamp(along - Math.sqrt(spare), 0, limit) * weight;
  const staysUnfolded = (leg: PlantedLeg) =>
    hipAboveAnkle(body, leg).addScaledVector(forward, shift).length() >
    Math.abs(leg.upper - leg.lower) + 0.00001;
  if (!(shift > 0) || !body.legs.every(staysUnfolded)) return 0;
  moveBone(body.hips, forward, shift);
  return shift;
}

/** Bows at the hips (radians), then slides them forward (metres), until the right arm reaches. */
export function fitTorsoReach(
  body: CareSkeleton,
  target: Vector3,
  weight: number,
  maxLean = 1.45,
  maxShift = 0.1 * body.height,
): { hinge: number; shift: number } {
  const angle = hingeTowards(body, target, maxLean);
  if (angle === null) return { hinge: 0, shift: 0 };
  const hinge = angle * weight;
  if (hinge > 0) bow(body, body.hips, hinge);
  return { hinge, shift: slideTowards(body, target, weight, maxShift) };
}

/** Lowers a pelvis from which a leg can't reach its ankle; answers by how many metres. */
export function groundPelvis(body: CareSkeleton, weight: number): number {
  if (weight <= 0) return 0;
  const overshoots = body.legs.map((leg) => {
    const { x, y, z } = hipAboveAnkle(body, leg);
    const room = (leg.upper + leg.lower - 0.00002) ** 2 - x * x - z * z;
    return room > 0 && y > 0 ? y - Math.sqrt(room) : 0;
  });
  const drop = Math.min(Math.max(0, ...overshoots), 0.035 * body.height);
  if (drop > 0) moveBone(body.hips, UP, -drop);
  return drop;
}
