import { Vector3 } from "three";
import { clamp } from "../../numbers.ts";
import { SIDES, type Side } from "./character-rig.ts";
import { positionIn, updateWorld } from "./rig-space.ts";
import {
  bonesNamed,
  type MeasuredActor,
  MIN_SAMPLES,
  percentile,
  type SkinSample,
  skinSamples,
  subtreeOf,
} from "./skin-samples.ts";

export interface FootMeasurement {
  /** Height of the foot bone above its sole. */
  soleOffset: number;
  samples: number;
  source: "weighted-sole" | "neutral-fallback";
}

/** Half extents of the lower pelvis around the hip, across and along the body. */
export interface SeatFootprint {
  halfWidth: number;
  halfDepth: number;
  samples: number;
  source: "weighted-pelvis-envelope" | "neutral-fallback";
}

/** What planning a contact needs to know of a body; metres in its root's frame. */
export interface ContactMeasurements {
  hip: Vector3;
  feet: Record<Side, FootMeasurement | null>;
  seatFootprint: SeatFootprint;
  /** How far below the hip joint a seat's surface must lie. */
  seatClearance: number;
  /** How far behind the root's origin a bed's surface must lie. */
  backClearance: number;
  sampledPelvis: number;
  sampledBack: number;
}

type IsBody = (sample: Pick<SkinSample, "mesh" | "vertex">) => boolean;

const VERTICES_PER_MESH = 4000;
const OWNED_WEIGHT = 0.65;
/** Metres of air between skin and furniture. */
const GAP = 0.009;

function sampleBody(actor: MeasuredActor, hip: Vector3, height: number, isBody: IsBody) {
  const { bones } = actor;
  const hips = bonesNamed(bones, ["Hips"]);
  const torso = bonesNamed(bones, ["Hips", "Spine", "Spine1", "Spine2"]);
  const feet = { Left: subtreeOf(bones.LeftFoot), Right: subtreeOf(bones.RightFoot) };
  const soles: Record<Side, number[]> = { Left: [], Right: [] };
  const pelvis: Vector3[] = [];
  const back: number[] = [];
  for (const sample of skinSamples(actor, VERTICES_PER_MESH)) {
    for (const side of SIDES) {
      if (sample.weightOn(feet[side]) >= OWNED_WEIGHT) soles[side].push(sample.position().y);
    }
    if (sample.weightOn(torso) < OWNED_WEIGHT || !isBody(sample)) continue;
    const point = sample.position();
    if (Math.abs(point.x - hip.x) > 0.18 * height) continue;
    const isBelowHip = point.y < hip.y && point.y > hip.y - 0.14 * height;
    if (isBelowHip && sample.weightOn(hips) > OWNED_WEIGHT) pelvis.push(point);
    if (point.y > hip.y - 0.1 * height && point.y < 0.8 * height) back.push(point.z);
  }
  return { soles, pelvis, back };
}

function seatFootprint(pelvis: Vector3[], hip: Vector3, height: number): SeatFootprint {
  const heights = pelvis.map(({ y }) => y);
  const cut = percentile(heights, 0.5, hip.y);
  const lower = pelvis.length < MIN_SAMPLES ? [] : pelvis.filter(({ y }) => y <= cut);
  const offsets = (axis: "x" | "z") => lower.map((point) => Math.abs(point[axis] - hip[axis]));
  return {
    halfWidth: clamp(percentile(offsets("x"), 0.95, 0.075), 0.06, 0.13 * height),
    halfDepth: clamp(percentile(offsets("z"), 0.95, 0.06), 0.05, 0.12 * height),
    samples: lower.length,
    source: lower.length < MIN_SAMPLES ? "neutral-fallback" : "weighted-pelvis-envelope",
  };
}

/**
 * Measures the actor's skin in the pose it holds. What a rig lacks gets a fallback. `isBody` may
 * leave out clothes that hang around the trunk.
 */
export function measurePresenceContact(
  character: MeasuredActor,
  isBody: IsBody = () => true,
): ContactMeasurements {
  const { root, bones } = character;
  const height = character.height || 1.66;
  updateWorld(root);
  const hip = bones.Hips ? positionIn(root, bones.Hips) : new Vector3(0, 0.55 * height, 0);
  const { soles, pelvis, back } = sampleBody(character, hip, height, isBody);
  const foot = (side: Side): FootMeasurement | null => {
    const bone = bones[`${side}Foot`];
    if (!bone) return null;
    const bottom = percentile(soles[side], 0.01, 0);
    return {
      soleOffset: clamp(positionIn(root, bone).y - bottom, 0.006, 0.16 * height),
      samples: soles[side].length,
      source: soles[side].length < MIN_SAMPLES ? "neutral-fallback" : "weighted-sole",
    };
  };
  const depths = pelvis.map(({ y }) => hip.y - y);
  const seatDepth = percentile(depths, 0.98, 0.065 * height);
  const backDepth = -percentile(back, 0.02, -0.07 * height);
  return {
    hip,
    feet: { Left: foot("Left"), Right: foot("Right") },
    seatFootprint: seatFootprint(pelvis, hip, height),
    seatClearance: clamp(seatDepth + GAP, 0.035 * height, 0.13 * height),
    backClearance: clamp(backDepth + GAP, 0.035 * height, 0.16 * height),
    sampledPelvis: pelvis.length,
    sampledBack: back.length,
  };
}
