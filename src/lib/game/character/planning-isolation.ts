import type { Object3D } from "three";
import { isCharacterMesh, isCharacterSkinnedMesh, nodesOf } from "./character-rig.ts";

interface Body {
  root: Object3D;
  model: Object3D;
}

function sameMaterials(a: unknown, b: unknown): boolean {
  if (!Array.isArray(a) || !Array.isArray(b)) return a === b;
  return a.length === b.length && a.every((material, at) => material === b[at]);
}

function isCopyOf(node: Object3D, copy: Object3D): boolean {
  if (node === copy || node.name !== copy.name) return false;
  if (!isCharacterMesh(node) || !isCharacterMesh(copy)) {
    return isCharacterMesh(node) === isCharacterMesh(copy);
  }
  const sharesSkeleton =
    isCharacterSkinnedMesh(node) && isCharacterSkinnedMesh(copy) && node.skeleton === copy.skeleton;
  return (
    node.geometry === copy.geometry &&
    sameMaterials(node.material, copy.material) &&
    !sharesSkeleton
  );
}

/** Throws unless `copy` has nodes and skeletons of its own over the actor's geometry and materials. */
export function assertPlanningCopy(actor: Body, copy: Body | null | undefined): void {
  if (!copy || copy.root === actor.root || copy.model === actor.model) {
    throw new Error("Planning actor must be isolated");
  }
  const nodes = nodesOf(actor.root);
  const copies = nodesOf(copy.root);
  if (nodes.length !== copies.length || !nodes.every((node, at) => isCopyOf(node, copies[at]))) {
    throw new Error("Planning actor source differs");
  }
}
