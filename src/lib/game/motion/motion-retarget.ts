import {
  AnimationClip,
  type KeyframeTrack,
  MathUtils,
  type Object3D,
  Quaternion,
  QuaternionKeyframeTrack,
  Vector3,
  VectorKeyframeTrack,
} from "three";
import { restorePose, snapshotPose } from "../character/character-pose.ts";
import { SUPPORT_BONES } from "../character/character-rig.ts";
import { positionIn, updateWorld, worldRotation } from "../character/rig-space.ts";
import { localGameError } from "../local-display-message.ts";
import { CAPTURE_CHAINS, type CapturedMotion, checkSampleShape } from "./captured-motion.ts";

type Bones = Readonly<Record<string, Object3D | undefined>>;

/** Metres that a motion may carry the hip from its place. */
const MAX_TRAVEL = 0.45;
const TAIL_KEYS = 18;
const TAIL_SECONDS = { once: 0.65, looping: 0.6 };

/** The rig as it stood; places and heights are in the root's frame. */
interface Rig {
  root: Object3D;
  bones: Bones;
  hips: Object3D;
  supports: Object3D[];
  hipPlace: Vector3;
  /** Above the lower foot. */
  hipHeight: number;
  floor: number;
}

interface Channel {
  bone: Object3D;
  /** Where its quaternion begins in a row. */
  column: number;
  /** Its rotation in the root's frame when it lies as in the capture's bind pose. */
  correction: Quaternion;
  keys: number[];
}

const turnOf = (node: Object3D, root: Object3D) =>
  worldRotation(root, new Quaternion()).invert().multiply(worldRotation(node, new Quaternion()));

const lowest = (nodes: Object3D[], root: Object3D) =>
  Math.min(...nodes.map((node) => positionIn(root, node).y));

const depthOf = (node: Object3D): number => (node.parent ? depthOf(node.parent) + 1 : 0);

const incomplete = () =>
  localGameError("plaza_roam.the_animation_clip_is_incomplete_6b0bd390", "动作片段不完整");

function measureRig(root: Object3D, bones: Bones): Rig {
  const { Hips: hips, LeftFoot, RightFoot } = bones;
  if (!hips || !LeftFoot || !RightFoot) throw incomplete();
  updateWorld(root);
  const supports = SUPPORT_BONES.flatMap((name) => bones[name] ?? []);
  const hipPlace = positionIn(root, hips);
  const hipHeight = hipPlace.y - lowest([LeftFoot, RightFoot], root);
  return { root, bones, hips, supports, hipPlace, hipHeight, floor: lowest(supports, root) };
}

/** From the bone to the next of its chain; a hand continues its forearm. */
function restDirection(name: string, { root, bones }: Rig): Vector3 {
  const chain = CAPTURE_CHAINS.find((names) => names.includes(name)) ?? [];
  const at = chain.indexOf(name) - (name.endsWith("Hand") ? 1 : 0);
  const from = bones[chain[at]];
  const to = bones[chain[at + 1]];
  return from && to ? positionIn(root, to).sub(positionIn(root, from)) : new Vector3();
}

function channelsOf({ names, bind }: CapturedMotion, rig: Rig): Channel[] {
  return names.flatMap((name, index) => {
    const bone = rig.bones[name];
    if (!bone) return [];
    const rest = restDirection(name, rig);
    const bound = new Vector3(...bind[index]);
    const correction = new Quaternion();
    if (rest.lengthSq() > rig.hipHeight ** 2 * 1e-12 && bound.lengthSq() > 0.1) {
      correction.setFromUnitVectors(rest.normalize(), bound.normalize());
    }
    correction.multiply(turnOf(bone, rig.root));
    return { bone, column: 3 + 4 * index, correction, keys: [] };
  });
}

function turnBone({ bone, column, correction, keys }: Channel, row: number[], root: Object3D) {
  const target = new Quaternion().fromArray(row, column).multiply(correction);
  bone.parent!.updateWorldMatrix(true, false);
  bone.quaternion.copy(turnOf(bone.parent!, root).invert()).multiply(target).normalize();
  bone.quaternion.toArray(keys, keys.length);
}

/** The hip's local position that carries it by `travel` and sets the lowest support on the floor. */
function groundedHip({ root, hips, supports, hipPlace, floor }: Rig, travel: Vector3): Vector3 {
  hips.updateWorldMatrix(true, true);
  const place = hipPlace.clone().add(travel.clampLength(0, MAX_TRAVEL));
  place.y += floor - lowest(supports, root);
  return hips.parent!.worldToLocal(root.localToWorld(place));
}

/** Poses the rig for every sample, fills the channels' keys and returns those of the hip's position. */
function recordKeys({ samples, names }: CapturedMotion, rig: Rig, channels: Channel[]): number[] {
  const parentsFirst = [...channels].sort((a, b) => depthOf(a.bone) - depthOf(b.bone));
  const pose = snapshotPose([rig.hips, ...channels.map(({ bone }) => bone)]);
  const last = samples[samples.length - 1];
  try {
    for (const row of samples) checkSampleShape(row, names.length);
    return samples.flatMap((row, index) => {
      for (const channel of parentsFirst) turnBone(channel, row, rig.root);
      const drift = index / (samples.length - 1);
      const travel = new Vector3(row[0] - last[0] * drift, 0, row[2] - last[2] * drift);
      return groundedHip(rig, travel.multiplyScalar(rig.hipHeight)).toArray();
    });
  } finally {
    restorePose(pose);
    updateWorld(rig.root);
  }
}

/** Moves one key of a track toward the first one. */
function blendToFirst(values: number[], size: number, key: number, weight: number): void {
  const at = key * size;
  if (size === 4) Quaternion.slerpFlat(values, at, values, at, values, 0, weight);
  else for (let n = 0; n < size; n++) values[at + n] += (values[n] - values[at + n]) * weight;
}

/** How a clip returns to its first pose: within its last moments, or in a tail of further keys. */
function seamOf({ duration, loopBlend, loop, samples }: CapturedMotion) {
  const times = samples.map((_, index) => (duration * index) / (samples.length - 1));
  if (loopBlend && loop !== false) {
    return { times, start: Math.max(0, duration - loopBlend), seconds: loopBlend, end: duration };
  }
  const seconds = loop === false ? TAIL_SECONDS.once : TAIL_SECONDS.looping;
  for (let key = 1; key <= TAIL_KEYS; key++) times.push(duration + (seconds * key) / TAIL_KEYS);
  return { times, start: duration, seconds, end: duration + seconds };
}

function closeSeam(values: number[], size: number, seam: ReturnType<typeof seamOf>): number[] {
  while (values.length < seam.times.length * size) values.push(...values.slice(-size));
  seam.times.forEach((time, key) => {
    const weight = MathUtils.smoothstep(time, seam.start, seam.start + seam.seconds);
    if (weight > 0) blendToFirst(values, size, key, weight);
  });
  return values;
}

/**
 * The motion as a clip for this rig, with a foot on the floor in every key. The bones must stand at
 * rest and are left as they were found. `root` is unscaled: its units are metres.
 */
export function retargetCapturedMotion(
  source: CapturedMotion,
  root: Object3D,
  bones: Bones,
): AnimationClip {
  const { id, duration, samples, names, bind } = source;
  if (!(duration > 0) || samples.length < 2 || names.length !== bind.length) throw incomplete();
  const rig = measureRig(root, bones);
  const channels = channelsOf(source, rig);
  const hipKeys = recordKeys(source, rig, channels);
  const seam = seamOf(source);
  const tracks: KeyframeTrack[] = channels.map(
    ({ bone, keys }) =>
      new QuaternionKeyframeTrack(`${bone.name}.quaternion`, seam.times, closeSeam(keys, 4, seam)),
  );
  tracks.push(
    new VectorKeyframeTrack(`${rig.hips.name}.position`, seam.times, closeSeam(hipKeys, 3, seam)),
  );
  return new AnimationClip(id, seam.end, tracks);
}
