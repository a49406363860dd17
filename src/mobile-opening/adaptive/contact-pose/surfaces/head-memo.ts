/** Tells whether the angle that laid the head in the last frame still serves. */
import { type Object3D, Quaternion, Vector3 } from "three";
import { attributeVersion } from "../../../../lib/attribute-version.ts";
import type { SkinRef } from "../../../body/pose/anatomical-sole.ts";

/** Radians; positive lifts the head of a body on its back. The hinge takes its share of that. */
export const HEAD_ANGLES = { least: -0.18, most: 1.2 };
export const HINGE_SHARE = 0.85;

const EXACT = 1e-10;

export interface HeadBasis {
  /** Every number that places the head's skin. */
  signature: readonly number[];
  /** The hinge's world rotation as it was sampled. */
  hingeBasis: Quaternion;
}

export interface BasisTransport {
  sourceAngle: number;
  proposedAngle: number;
  offAxisResidual: number;
}

function poseNodes(root: Object3D, samples: readonly SkinRef[]): Object3D[] {
  const nodes = new Set<Object3D>();
  for (const { mesh, index } of samples) {
    const { skinIndex, skinWeight } = mesh.geometry.attributes;
    for (let slot = 0; slot < 4; slot += 1) {
      if (!(skinWeight.getComponent(index, slot) > 0)) continue;
      let node: Object3D | null = mesh.skeleton.bones[skinIndex.getComponent(index, slot)];
      for (; node && node !== root; node = node.parent) nodes.add(node);
    }
  }
  return [...nodes];
}

const agree = (a: HeadBasis, b: HeadBasis, isFree: (at: number) => boolean) =>
  a.signature.length === b.signature.length &&
  a.signature.every((value, at) => isFree(at) || Math.abs(value - b.signature[at]) < EXACT);

export const isSameBasis = (a: HeadBasis, b: HeadBasis) => agree(a, b, () => false);

export function createHeadSignature(root: Object3D, hinge: Object3D, samples: readonly SkinRef[]) {
  const nodes = poseNodes(root, samples);
  const meshes = [...new Set(samples.map(({ mesh }) => mesh))];
  // After the revision, the root's matrix, ten numbers a node and the hinge's position.
  const hingeAt = nodes.includes(hinge) ? 17 + 10 * nodes.indexOf(hinge) + 3 : null;
  return {
    read: (revision: number): number[] => [
      revision,
      ...root.matrixWorld.elements,
      ...nodes.flatMap(({ position, quaternion, scale }) => [...position, ...quaternion, ...scale]),
      ...meshes.flatMap(({ matrixWorld, geometry, morphTargetInfluences = [] }) => [
        ...matrixWorld.elements,
        attributeVersion(geometry.attributes.position) ?? 0,
        ...morphTargetInfluences,
      ]),
    ],

    /** The angle that gives the same pose, if only the hinge has turned, and only about `lateral`. */
    transport(last: HeadBasis & { angle: number }, now: HeadBasis, lateral: Vector3) {
      if (hingeAt === null || !agree(last, now, (at) => at >= hingeAt && at < hingeAt + 4)) {
        return null;
      }
      const delta = last.hingeBasis.clone().invert().premultiply(now.hingeBasis).normalize();
      const along = new Vector3(delta.x, delta.y, delta.z).dot(lateral);
      if (!along && !delta.w) return null;
      const turn = 2 * Math.atan2(along, delta.w);
      const twist = new Quaternion().setFromAxisAngle(lateral, turn).toArray();
      const offAxisResidual = Math.max(...[...delta].map((part, at) => Math.abs(part - twist[at])));
      const sourceAngle = Math.atan2(Math.sin(turn), Math.cos(turn));
      const proposedAngle = last.angle - sourceAngle / HINGE_SHARE;
      const isInRange = proposedAngle >= HEAD_ANGLES.least && proposedAngle <= HEAD_ANGLES.most;
      const transport: BasisTransport = { sourceAngle, proposedAngle, offAxisResidual };
      return offAxisResidual < EXACT && isInRange ? transport : null;
    },
  };
}
