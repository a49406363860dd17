import type { Object3D, Quaternion, Vector3 } from "three";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";

/** Local transforms from before an overlay. Never changed in place: keeping one is a deep copy. */
export type SavedBones = ReadonlyMap<Object3D, { position: Vector3; quaternion: Quaternion }>;

export const NO_BONES: SavedBones = new Map();

/** A bone that `earlier` holds already keeps its earlier transform. */
export function saveBones(bones: Iterable<Object3D | undefined>, earlier = NO_BONES): SavedBones {
  const saved = new Map(earlier);
  for (const bone of bones) {
    if (!bone || saved.has(bone)) continue;
    saved.set(bone, { position: bone.position.clone(), quaternion: bone.quaternion.clone() });
  }
  return saved;
}

/** Takes an overlay off: `saved = restoreBones(root, saved)`. */
export function restoreBones(root: Object3D, saved: SavedBones): SavedBones {
  for (const [bone, { position, quaternion }] of saved) {
    bone.position.copy(position);
    bone.quaternion.copy(quaternion);
  }
  if (saved.size) updateWorld(root);
  return NO_BONES;
}
