/** Three small gestures, posed on whatever body the actor has. */
import { MathUtils, Quaternion, Vector3 } from "three";
import { clamp } from "../../numbers.ts";
import {
  type BodyEnvelope,
  type GreetingClearance,
  measureCharacterBody,
  measureGreetingClearance,
} from "./character-body-envelope.ts";
import { SIDES, type Side } from "./character-rig.ts";
import { middleJoint, positionIn, updateWorld, worldRotation } from "./rig-space.ts";
import type { MeasuredActor } from "./skin-samples.ts";

/** Durations are in seconds. */
export const everydayActions = [
  { id: "gentle-wave", label: "轻轻招手", duration: 4.5 },
  { id: "touch-head", label: "摸摸头", duration: 5.5 },
  { id: "pockets", label: "手搭口袋", duration: 8 },
] as const;

/** Poses a gesture `time` seconds after its start; false for an id that is none of the three. */
export type EverydayMotion = (id: string, time: number) => boolean;

export interface GesturingActor extends MeasuredActor {
  height: number;
  rotate(name: string, x?: number, y?: number, z?: number): void;
  alignBone(name: string, child: string, direction: Vector3): void;
}

interface Body extends BodyEnvelope, GreetingClearance {
  actor: GesturingActor;
  head: Vector3;
  headRadius: number;
}

interface ArmPlace {
  shoulder: Vector3;
  /** Of upper arm and forearm together. */
  length: number;
}

const outward = (side: Side) => (side === "Left" ? 1 : -1);

/** Takes a wrist `weight` of the way to a point in root coordinates. An incomplete arm stays. */
function reach(
  actor: GesturingActor,
  side: Side,
  weight: number,
  targetFor: (arm: ArmPlace) => Vector3,
): void {
  const { root, bones } = actor;
  const names = ["Arm", "ForeArm", "Hand"].map((key) => side + key);
  const [arm, foreArm, hand] = names.map((name) => bones[name]);
  if (!arm || !foreArm || !hand) return;
  updateWorld(root);
  const kept = [arm, foreArm].map((bone) => ({ bone, rotation: bone.quaternion.clone() }));
  const [shoulder, elbow, wrist] = [arm, foreArm, hand].map((bone) => positionIn(root, bone));
  const upper = shoulder.distanceTo(elbow);
  const lower = elbow.distanceTo(wrist);
  const target = targetFor({ shoulder, length: upper + lower });

  const way = target.clone().sub(shoulder);
  const distance = clamp(way.length(), Math.abs(upper - lower) + 0.001, upper + lower - 0.001);
  const pole = new Vector3(0.8 * outward(side), -0.25, 0.55);
  const toElbow = middleJoint(upper, lower, distance, way.normalize(), pole);
  const toWorld = worldRotation(root, new Quaternion());
  actor.alignBone(names[0], names[1], toElbow.applyQuaternion(toWorld));
  const toWrist = target.sub(positionIn(root, foreArm));
  actor.alignBone(names[1], names[2], toWrist.applyQuaternion(toWorld));

  for (const { bone, rotation } of kept)
    bone.quaternion.copy(rotation.slerp(bone.quaternion, weight));
  updateWorld(root);
}

function gentleWave(body: Body, time: number, weight: number): void {
  const { actor, shoulderWidth, rightEdge, handRadius, clearance } = body;
  const sway = Math.sin(5.2 * time);
  actor.rotate("RightForeArm", -0.15 * weight);
  reach(actor, "Right", weight, ({ shoulder }) => {
    const pastHead = (rightEdge ?? shoulder.x) - handRadius - clearance - shoulder.x;
    const aside = Math.min(-0.3 * shoulderWidth, pastHead);
    return new Vector3(aside + 0.025 * sway, 0.38 * body.torso, 0.12).add(shoulder);
  });
  actor.rotate("RightHand", 0, 0, 0.12 * sway * weight);
  actor.rotate("Head", 0.025 * weight, -0.04 * weight);
}

function touchHead({ actor, head, headRadius }: Body, time: number, weight: number): void {
  const target = new Vector3(-0.72, 0.25, 0.75).multiplyScalar(headRadius).add(head);
  target.z += 0.008 * Math.sin(3.5 * time);
  actor.rotate("RightForeArm", -0.2 * weight);
  reach(actor, "Right", weight, () => target);
  actor.rotate("Head", 0.035 * weight, -0.035 * weight, 0.06 * weight);
}

function pockets(body: Body, time: number, weight: number): void {
  const { actor, hip, clearance } = body;
  for (const side of SIDES) {
    actor.rotate(`${side}ForeArm`, -0.12 * weight);
    reach(actor, side, weight, ({ shoulder, length }) => {
      const x = hip.x + outward(side) * (body.halfWidth + clearance);
      const y = hip.y + body.torso * (side === "Left" ? 0.22 : 0.3);
      const z = body.front + clearance;
      const aside = Math.hypot(x - shoulder.x, z - shoulder.z);
      const lowest = shoulder.y - Math.sqrt(Math.max(0.001, (0.94 * length) ** 2 - aside ** 2));
      return new Vector3(x, Math.max(y, lowest), z);
    });
  }
  actor.rotate("Head", 0.015 * weight, 0.07 * Math.sin(0.6 * time) * weight);
}

const GESTURES = { "gentle-wave": gentleWave, "touch-head": touchHead, pockets };

/** Measures the actor once, in the pose it now holds. */
export function createEverydayMotion(actor: GesturingActor): EverydayMotion {
  const envelope = measureCharacterBody(actor);
  const { root, bones, height } = actor;
  const body: Body = {
    ...envelope,
    ...measureGreetingClearance(actor),
    actor,
    head: bones.Head ? positionIn(root, bones.Head) : new Vector3(0, 0.87 * height, 0),
    headRadius: Math.max(0.65 * envelope.shoulderWidth, 0.13 * height),
  };
  return (id, elapsed) => {
    const action = everydayActions.find((entry) => entry.id === id);
    if (!action) return false;
    const time = Math.min(elapsed, action.duration);
    const weight =
      MathUtils.smoothstep(time, 0, 0.85) * MathUtils.smoothstep(action.duration - time, 0, 0.8);
    actor.rotate("Spine", 0.008 * Math.sin(1.5 * time), 0, 0.009 * Math.sin(0.75 * time) * weight);
    GESTURES[action.id](body, time, weight);
    return true;
  };
}
