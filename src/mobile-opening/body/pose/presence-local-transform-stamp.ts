/** Exact local poses as flat lists: position, rotation, scale and morph weights, node by node. */
import type { Mesh, Object3D } from "three";

export const TRANSFORM_NUMBERS = 10;

const NONE: readonly number[] = [];

export const morphWeights = (node: Object3D) => (node as Mesh).morphTargetInfluences ?? NONE;

export function capturePresenceLocalTransforms(nodes: readonly Object3D[]): number[] {
  const values: number[] = [];
  for (const node of nodes) {
    const { position: p, quaternion: q, scale: s } = node;
    values.push(p.x, p.y, p.z, q.x, q.y, q.z, q.w, s.x, s.y, s.z, ...morphWeights(node));
  }
  return values;
}

/** That the nodes are the same ones is the caller's to check. */
export function samePresenceLocalTransforms(
  nodes: readonly Object3D[],
  values: readonly number[],
): boolean {
  let at = 0;
  for (const node of nodes) {
    const { position: p, quaternion: q, scale: s } = node;
    if (p.x !== values[at++] || p.y !== values[at++] || p.z !== values[at++]) return false;
    if (q.x !== values[at++] || q.y !== values[at++]) return false;
    if (q.z !== values[at++] || q.w !== values[at++]) return false;
    if (s.x !== values[at++] || s.y !== values[at++] || s.z !== values[at++]) return false;
    for (const weight of morphWeights(node)) if (weight !== values[at++]) return false;
  }
  return at === values.length;
}
