/**
 * What a gait does to one sampled frame. This runs for every walking person in every frame: it
 * allocates nothing, and refreshes only the world matrices that its next step reads.
 * As after the mixer alone, whoever reads them afterwards brings them up to date first.
 */
import { Euler, type Object3D, Quaternion, Vector3 } from "three";
import { clamp } from "../../../numbers.ts";
import {
  between,
  middleJoint,
  toLocalRotation,
  turnedRotation,
  worldRotation,
} from "../rig-space.ts";
import {
  type GaitArm,
  type GaitLeg,
  type GaitPelvis,
  type GaitRig,
  swingOf,
  X_AXIS,
  Y_AXIS,
} from "./gait-rig.ts";

/** Where the members of the gait family differ. */
export interface GaitStyle {
  /** The outward part of a hanging upper arm's direction. */
  armSpread: number;
  /** How far the arms' limits lie from a walk's (0) towards a run's (1). */
  running(mode: string, runWeight?: number): number;
  /** The pitch that a foot gets; `shin` runs from the solved knee to the ankle, in the body frame. */
  footPitch(leg: GaitLeg, shin: Vector3): number;
}

/** Metres that a limb keeps from being fully stretched or folded. */
const REACH_MARGIN = 1e-5;
const TOE_OUT = 0.07;

const body = new Quaternion();
const toBody = new Quaternion();
const turn = new Quaternion();
const rotation = new Quaternion();
const spineRotation = new Quaternion();
const angles = new Euler();
const point = new Vector3();
const along = new Vector3();
const wanted = new Vector3();
const ankle = new Vector3();
const pole = new Vector3();

function refresh(nodes: readonly Object3D[], count = nodes.length): void {
  for (let at = 0; at < count; at += 1) nodes[at].updateWorldMatrix(false, false, true);
}

/** Gives a bone `weight` of a new local rotation. */
function blendIn(bone: Object3D, local: Quaternion, weight: number): void {
  bone.quaternion.copy(weight < 1 ? local.slerp(bone.quaternion, 1 - weight) : local);
}

/** Turns a bone so that `child` lies along `direction`, which is used up. */
function aim(bone: Object3D, child: Object3D, direction: Vector3, weight: number): void {
  if (direction.lengthSq() < 1e-10 || between(bone, child, along).lengthSq() < 1e-20) return;
  turn.setFromUnitVectors(along.normalize(), direction.normalize());
  blendIn(bone, turnedRotation(bone, turn, rotation), weight);
}

/** Gives a bone its neutral `frame`, turned by `change` in the body frame. */
function orient(bone: Object3D, frame: Quaternion, change: Quaternion, weight: number): void {
  rotation.multiplyQuaternions(body, change).multiply(frame);
  blendIn(bone, toLocalRotation(bone, rotation), weight);
}

function steadyPelvis(root: Object3D, pelvis: GaitPelvis, weight: number): void {
  const { bone, spine, neutralX } = pelvis;
  if (spine) worldRotation(spine, spineRotation);
  worldRotation(bone, turn).premultiply(toBody).multiply(pelvis.inverseFrame);
  const { x, y, z } = angles.setFromQuaternion(turn, "YXZ");
  angles.set(x, clamp(y * 0.35, -0.1, 0.1), clamp(z * 0.3, -0.045, 0.045));
  orient(bone, pelvis.frame, turn.setFromEuler(angles), weight);

  root.worldToLocal(point.setFromMatrixPosition(bone.matrixWorld));
  point.x = neutralX + (point.x - neutralX) * (1 - 0.55 * weight);
  bone.position.copy(bone.parent!.worldToLocal(point.applyMatrix4(root.matrixWorld)));
  bone.updateWorldMatrix(false, false, true);
  if (!spine) return;
  if (spine.parent !== bone) spine.parent!.updateWorldMatrix(true, false);
  spine.quaternion.copy(toLocalRotation(spine, spineRotation));
}

/** Puts the ankle where the clip had it, but on a narrow track under the hip. */
function solveLeg(leg: GaitLeg, style: GaitStyle, weight: number): void {
  const { upper, lower, end } = leg;
  const thigh = between(upper, lower, along).length();
  const shin = between(lower, end, along).length();
  if (Math.min(thigh, shin) < REACH_MARGIN) return;

  const hip = point.setFromMatrixPosition(upper.matrixWorld);
  wanted.subVectors(leg.animatedAnkle, hip).applyQuaternion(toBody);
  wanted.x = clamp(wanted.x, -0.06 * thigh, 0.06 * thigh);
  const shortest = Math.abs(thigh - shin) + REACH_MARGIN;
  const distance = clamp(wanted.length(), shortest, thigh + shin - REACH_MARGIN);
  wanted.applyQuaternion(body).normalize();
  ankle.copy(hip).addScaledVector(wanted, distance);
  pole.set(0, 0, 1).applyQuaternion(body);

  aim(upper, lower, middleJoint(thigh, shin, distance, wanted, pole), weight);
  refresh(leg.fromUpper);
  aim(lower, end, ankle.sub(point.setFromMatrixPosition(lower.matrixWorld)), weight);
  if (!leg.toe) return;

  refresh(leg.fromLower);
  const pitch = style.footPitch(leg, between(lower, end, along).applyQuaternion(toBody));
  turn.setFromAxisAngle(Y_AXIS, leg.side * TOE_OUT);
  turn.multiply(rotation.setFromAxisAngle(X_AXIS, leg.footPitch - pitch));
  orient(end, leg.footFrame, turn, weight);
}

/** The turn that takes a neutral axis to hang at `swing`, a little outward. */
function hanging(axis: Vector3, outward: number, swing: number): Quaternion {
  wanted.set(outward, -Math.cos(swing), Math.sin(swing)).normalize();
  return turn.setFromUnitVectors(axis, wanted);
}

/** Keeps the clip's swing and bend, within limits, and lays them in the body's forward plane. */
function swingArm(arm: GaitArm, spread: number, running: number, weight: number): void {
  const { upper, lower, end, side, fromUpper, fromLower } = arm;
  between(upper, lower, along).applyQuaternion(toBody);
  between(lower, end, wanted).applyQuaternion(toBody);
  const swingLimit = 0.8 + 0.4 * running;
  const swing = clamp(swingOf(along), -swingLimit, swingLimit);
  const bend = clamp(along.angleTo(wanted), 0.08 + 0.67 * running, 0.65 + running);

  orient(upper, arm.upperFrame, hanging(arm.upperAxis, side * spread, swing), weight);
  refresh(fromUpper, fromUpper.length - fromLower.length);
  orient(lower, arm.lowerFrame, hanging(arm.lowerAxis, side * 0.04, swing + bend), weight);
  refresh(fromLower, fromLower.length - 1);
  orient(end, arm.handFrame, turn, weight);
}

export function correctGait(
  root: Object3D,
  rig: GaitRig,
  style: GaitStyle,
  running: number,
  weight: number,
): void {
  root.parent?.updateWorldMatrix(true, false);
  refresh(rig.sampled);
  toBody.copy(worldRotation(root, body)).invert();
  for (const { end, toe, animatedAnkle, animatedToe } of rig.legs) {
    animatedAnkle.setFromMatrixPosition(end.matrixWorld);
    if (toe) between(end, toe, animatedToe).applyQuaternion(toBody);
  }
  if (rig.pelvis) steadyPelvis(root, rig.pelvis, weight);
  refresh(rig.carried);
  for (const leg of rig.legs) solveLeg(leg, style, weight);
  for (const arm of rig.arms) swingArm(arm, style.armSpread, running, weight);
}
