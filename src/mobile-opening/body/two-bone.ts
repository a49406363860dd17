/** Legs and arms bent in closed form. World space; the bones' world matrices must be up to date. */
import { type Object3D, Quaternion, Vector3 } from "three";
import type { HumanoidBones } from "../../lib/game/character/character-rig.ts";
import {
  between,
  middleJoint,
  toLocalRotation,
  turnedRotation,
} from "../../lib/game/character/rig-space.ts";
import { clamp } from "../../lib/numbers.ts";

export interface Limb {
  /** Hip, knee and ankle, or shoulder, elbow and wrist. */
  joints: readonly [first: Object3D, middle: Object3D, end: Object3D];
  /** Metres between them. */
  upper: number;
  lower: number;
}

/** A limb is never quite straight or folded, so that its middle joint keeps a side. */
const SLACK = 0.00001;

const [axis, offset, current] = [new Vector3(), new Vector3(), new Vector3()];
const [turn, rotation] = [new Quaternion(), new Quaternion()];

export const worldPoint = (node: Object3D, out = new Vector3()) =>
  out.setFromMatrixPosition(node.matrixWorld);

export function measureLimb(bones: HumanoidBones, names: readonly string[]): Limb | null {
  const [first, middle, end] = names.map((name) => bones[name]);
  if (!first || !middle || !end) return null;
  const [upper, lower] = [between(first, middle).length(), between(middle, end).length()];
  return { joints: [first, middle, end], upper, lower };
}

/** Turns a bone, and all below it, about its own origin. */
export function turnBone(bone: Object3D, worldTurn: Quaternion): void {
  bone.quaternion.copy(turnedRotation(bone, worldTurn, rotation));
  bone.updateMatrixWorld(true);
}

export function setWorldRotation(bone: Object3D, wanted: Quaternion): void {
  bone.quaternion.copy(toLocalRotation(bone, rotation.copy(wanted)));
  bone.updateMatrixWorld(true);
}

export function moveBone(bone: Object3D, direction: Vector3, distance: number): void {
  worldPoint(bone, bone.position).addScaledVector(direction, distance);
  bone.parent?.worldToLocal(bone.position);
  bone.updateMatrixWorld(true);
}

/** The shortest turn that lays `child` along a world direction, which is normalised in place. */
export function aim(bone: Object3D, child: Object3D, direction: Vector3): void {
  turn.setFromUnitVectors(between(bone, child, current).normalize(), direction.normalize());
  turnBone(bone, turn);
}

/** Brings the end to `goal`, or as near as it gets, bending towards `pole`. Answers the gap left. */
export function solveLimb({ joints, upper, lower }: Limb, goal: Vector3, pole: Vector3): number {
  const [first, middle, end] = joints;
  axis.subVectors(goal, worldPoint(first, current));
  const distance = clamp(axis.length(), Math.abs(upper - lower) + SLACK, upper + lower - SLACK);
  aim(first, middle, middleJoint(upper, lower, distance, axis.normalize(), offset.copy(pole)));
  aim(middle, end, offset.subVectors(goal, worldPoint(middle, current)));
  return worldPoint(end, current).distanceTo(goal);
}
