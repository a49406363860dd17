import type { Object3D, Skeleton } from "three";
import { clone } from "three/addons/utils/SkeletonUtils.js";
import { leaveEulerAngles, skinnedMeshes } from "./character-rig.ts";

/** Copies made from one skeleton keep its list of inverse bind matrices. */
const isSameSkeleton = (a: Skeleton, b: Skeleton) =>
  a.boneInverses === b.boneInverses &&
  a.bones.length === b.bones.length &&
  a.bones.every((bone, at) => bone === b.bones[at]);

/**
 * A copy of a loaded model with nodes and skeletons of its own; geometry and materials stay shared.
 * Meshes that shared a skeleton still do, so that its bone palette is computed and uploaded once.
 */
export function cloneCharacterModel(scene: Object3D): Object3D {
  const model = clone(scene);
  leaveEulerAngles(model);
  const skeletons: Skeleton[] = [];
  for (const mesh of skinnedMeshes(model)) {
    const shared = skeletons.find((skeleton) => isSameSkeleton(skeleton, mesh.skeleton));
    if (shared) mesh.skeleton = shared;
    else skeletons.push(mesh.skeleton);
  }
  return model;
}
