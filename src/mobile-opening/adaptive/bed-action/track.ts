import { sha256Hex } from "../../../lib/digest.ts";
import { REAL_BED_ROOM } from "./real-bed.ts";
import type { BedActor } from "./skin-sampler.ts";
import type { BedWorldSnapshot } from "./world-snapshot.ts";

/** What recorded tracks were made for. The digests pin files that each deployment brings along. */
export const BED_SCOPE = Object.freeze({
  roomId: REAL_BED_ROOM,
  roomSha256: "0".repeat(64),
  modelSha256: "0".repeat(64),
  /** Of the actor, in metres. */
  height: 1.66,
});

/** Numbers that place the actor's root or a bone: position, quaternion and scale in its parent. */
export const POSE_BLOCK = 10;

/** A block for the actor's root, then one for each name. */
export interface BedTrackPose {
  names: readonly string[];
  values: ArrayLike<number>;
}

const TOLERANCE = 1e-8;

export function bytesHash(data: ArrayBuffer | ArrayBufferView<ArrayBuffer>): Promise<string> {
  if (data instanceof ArrayBuffer) return sha256Hex(data);
  return sha256Hex(new Uint8Array(data.buffer, data.byteOffset, data.byteLength));
}

/** Equal for snapshots of the same triangles, whatever their revision and mesh ids. */
export async function bedGeometryHash(snapshot: BedWorldSnapshot): Promise<string> {
  const meshes: unknown[] = [];
  for (const { name, owner, kind, standable, matrix, positions, indices } of snapshot.meshes) {
    const digests = { positions: await bytesHash(positions), indices: await bytesHash(indices) };
    meshes.push({ name, owner, kind, standable, matrix, ...digests });
  }
  const { bedId, from, to, kneeCentre, yaw, floorY } = snapshot;
  const text = JSON.stringify({ bedId, from, to, kneeCentre, yaw, floorY, meshes });
  return bytesHash(new TextEncoder().encode(text));
}

/** Makes sure that the actor is built like the one that a track was recorded with. */
export function assertBedTrackRig(
  { height, bones }: BedActor,
  { initialPose }: { initialPose: BedTrackPose },
): true {
  if (!(Math.abs(height - BED_SCOPE.height) <= TOLERANCE)) {
    throw new Error("bed-actor-height-mismatch");
  }
  const matched = new Set<unknown>();
  initialPose.names.forEach((name, at) => {
    const bone = bones[name];
    if (!bone || matched.has(bone)) throw new Error("bed-actor-rig-mismatch");
    matched.add(bone);
    const block = (at + 1) * POSE_BLOCK;
    const isNear = (value: number, offset: number) =>
      Math.abs(value - initialPose.values[block + offset]) <= TOLERANCE;
    // The hips carry the body's movement; all other bones only turn.
    const isPlaced = name === "Hips" || bone.position.toArray().every(isNear);
    const isScaled = bone.scale.toArray().every((value, axis) => isNear(value, 7 + axis));
    if (!isPlaced || !isScaled) throw new Error("bed-actor-anatomy-mismatch");
  });
  return true;
}

/** Poses the actor like one frame of a track. */
export function applyBedTrackPose(
  character: BedActor,
  names: readonly string[],
  values: ArrayLike<number>,
): void {
  const { root, bones } = character;
  [root, ...names.map((name) => bones[name])].forEach((node, at) => {
    if (!node) throw new Error("bed-actor-bone-missing");
    const block = at * POSE_BLOCK;
    const numbers = Array.from({ length: POSE_BLOCK }, (_, offset) => values[block + offset]);
    node.position.fromArray(numbers);
    node.quaternion.fromArray(numbers, 3);
    node.scale.fromArray(numbers, 7);
  });
  root.updateMatrixWorld(true);
  character.syncAppearance?.();
}
