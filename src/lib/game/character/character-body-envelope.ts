/** How much room a body takes, so that a gesturing hand stays out of it. Metres, root coordinates. */
import { Vector3 } from "three";
import { positionIn, updateWorld } from "./rig-space.ts";
import {
  bonesNamed,
  type MeasuredActor,
  percentile,
  skinSamples,
  subtreeOf,
} from "./skin-samples.ts";

export interface BodyEnvelope {
  hip: Vector3;
  /** From the hip up to the shoulders. */
  torso: number;
  shoulderWidth: number;
  /** Of the trunk, from the hip. */
  halfWidth: number;
  /** The z of the trunk's front. */
  front: number;
  clearance: number;
}

export interface GreetingClearance {
  /** The x of the head's edge on the actor's right; null without head vertices. */
  rightEdge: number | null;
  handRadius: number;
}

const VERTICES_PER_MESH = 6000;
const OWNED_WEIGHT = 0.6;
const TRUNK = ["Hips", "Spine", "Spine1", "Spine2", "LeftUpLeg", "RightUpLeg"];

function jointOr({ root, bones }: MeasuredActor, name: string, x: number, y: number): Vector3 {
  return bones[name] ? positionIn(root, bones[name]) : new Vector3(x, y, 0);
}

export function measureCharacterBody(actor: MeasuredActor): BodyEnvelope {
  updateWorld(actor.root);
  const hip = jointOr(actor, "Hips", 0, 0.9);
  const left = jointOr(actor, "LeftArm", 0.2, 1.3);
  const right = jointOr(actor, "RightArm", -0.2, 1.3);
  const shoulderHeight = (left.y + right.y) / 2;
  const torso = Math.max(0.08, shoulderHeight - hip.y);
  const shoulderWidth = Math.max(0.1, Math.abs(left.x - right.x));

  const trunk = bonesNamed(actor.bones, TRUNK);
  const widths: number[] = [];
  const fronts: number[] = [];
  for (const sample of skinSamples(actor, VERTICES_PER_MESH)) {
    if (sample.weightOn(trunk) < OWNED_WEIGHT) continue;
    const { x, y, z } = sample.position();
    if (y < hip.y - 0.4 * torso || y > shoulderHeight) continue;
    widths.push(Math.abs(x - hip.x));
    fronts.push(z);
  }
  const front = percentile(fronts, 0.98, hip.z + 0.3 * shoulderWidth);
  return {
    hip,
    torso,
    shoulderWidth,
    halfWidth: Math.max(0.34 * shoulderWidth, percentile(widths, 0.98, 0.44 * shoulderWidth)),
    front: Math.max(hip.z + 0.16 * shoulderWidth, front),
    clearance: Math.max(0.025, 0.16 * shoulderWidth),
  };
}

export function measureGreetingClearance(
  actor: MeasuredActor & { height: number },
): GreetingClearance {
  updateWorld(actor.root);
  const wrist = jointOr(actor, "RightHand", 0, 0);
  const head = subtreeOf(actor.bones.Head);
  const hand = subtreeOf(actor.bones.RightHand);
  let rightEdge: number | null = null;
  let handRadius = 0.045 * actor.height;
  for (const sample of skinSamples(actor, VERTICES_PER_MESH)) {
    if (sample.weightOn(head) >= OWNED_WEIGHT) {
      rightEdge = Math.min(rightEdge ?? Infinity, sample.position().x);
    }
    if (sample.weightOn(hand) >= OWNED_WEIGHT) {
      handRadius = Math.max(handRadius, sample.position().distanceTo(wrist));
    }
  }
  return { rightEdge, handRadius };
}
