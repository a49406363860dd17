/** What is measured of a resident's own feet, and the proof that a measurement still stands. */
import { type Object3D, type SkinnedMesh, Vector3 } from "three";
import { attributeVersion } from "../../lib/attribute-version.ts";
import type { Triple } from "../../lib/numbers.ts";
import { rotationGap } from "../body/standing.ts";
import type { GeometryQueries, TriangleWitness } from "../geometry/presence-geometry-runtime.ts";

/** A vertex that a foot, or a bone below it, has a share in. */
export interface FootShapeRef {
  readonly mesh: SkinnedMesh;
  readonly index: number;
  readonly footWeight: number;
  readonly poseRoot: Object3D;
  readonly footNode: Object3D;
}

/** The vertex that needs the most lift, and the face that is in its way. */
export interface FootShapeWitness {
  mesh: string;
  meshId: string;
  index: number;
  footWeight: number;
  position: Triple;
  height: number;
  meshKey: string;
  normalY: number;
  triangleWitness: TriangleWitness | null;
  /** Where it is without the projection. */
  sourcePosition?: Triple;
}

export const POSED_FOOT_COVERAGE =
  "original-foot-influenced-vertices-low-upward-triangle-projection";

export interface FootShapeProposal {
  status: "candidate-only";
  actionPermission: "none";
  coverage: string;
  poseProjection?: "rigid-foot-candidate-mixed-skin-unproven";
  clearance: number;
  /** Metres that the foot must rise to clear everything by `clearance`. */
  requiredLift: number;
  worstWitness: FootShapeWitness | null;
  vertexCount: number;
  queryCount: number;
  hits: number;
  geometryRevision: number;
}

export type FootShapeClearance =
  FootShapeProposal | { status: "unsupported"; reason: string; actionPermission: "none" };

type EpochTest = (mesh: Object3D, index: number, geometry: GeometryQueries) => boolean;

const epochs = new WeakMap<FootShapeProposal, EpochTest>();

/** The part of a vertex's skin weights that lies on these bones. */
export function weightOn(mesh: SkinnedMesh, index: number, bones: ReadonlySet<Object3D>): number {
  const { skinIndex, skinWeight } = mesh.geometry.attributes;
  let weight = 0;
  for (let slot = 0; slot < 4; slot += 1) {
    const bone = mesh.skeleton.bones[skinIndex.getComponent(index, slot)];
    if (bones.has(bone)) weight += skinWeight.getComponent(index, slot);
  }
  return weight;
}

export const isNear = (a: readonly number[], b: readonly number[]) =>
  [0, 1, 2].every((axis) => Math.abs(a[axis] - b[axis]) < 1e-7);

/** Tells whether a root pose is the one that this node has now. */
export function pinRootPose(root: Object3D) {
  const [position, rotation] = [new Vector3().copy(root.position), root.quaternion.clone()];
  return (pose: Pick<Object3D, "position" | "quaternion">) =>
    pose.position.distanceTo(position) <= 1e-8 && rotationGap(pose.quaternion, rotation) <= 1e-8;
}

function sourcesOf(result: FootShapeProposal, { geometry, parent }: SkinnedMesh): unknown[] {
  const { position, skinIndex, skinWeight } = geometry.attributes;
  const attributes = [position, skinIndex, skinWeight];
  const { requiredLift, clearance, worstWitness: witness } = result;
  const figures = [requiredLift, clearance, witness?.footWeight, witness?.triangleWitness];
  return [geometry, parent, ...attributes, ...attributes.map(attributeVersion), ...figures];
}

/** Notes the pose and the world of a finished measurement; the bones may be put back afterwards. */
export function rememberOriginalFootClearance(
  result: FootShapeProposal,
  measured: {
    refs: readonly FootShapeRef[];
    geometry: GeometryQueries;
    current(): boolean;
    projected: boolean;
  },
): FootShapeProposal {
  const { refs, geometry, current, projected } = measured;
  const witness = projected ? null : result.worstWitness;
  const ref = refs.find(
    ({ mesh, index }) => mesh.uuid === witness?.meshId && index === witness.index,
  );
  if (!witness || !ref) return result;
  const revision = geometry.getRevision();
  const sources = sourcesOf(result, ref.mesh);
  const position = [...witness.position];
  const isSamePose = pinRootPose(ref.poseRoot);
  epochs.set(
    result,
    (mesh, index, asked) =>
      mesh === ref.mesh &&
      index === ref.index &&
      asked === geometry &&
      geometry.getRevision() === revision &&
      sourcesOf(result, ref.mesh).every((part, at) => part === sources[at]) &&
      current() === true &&
      isNear(result.worstWitness?.position ?? [], position) &&
      isSamePose(ref.poseRoot),
  );
  return result;
}

/** Whether this very record was measured on that vertex, in a world and at a place that still hold. */
export const confirmsFootClearance = (result: FootShapeProposal, ...asked: Parameters<EpochTest>) =>
  epochs.get(result)?.(...asked) ?? false;
