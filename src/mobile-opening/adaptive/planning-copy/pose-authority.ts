import { Bone, type Mesh, type Object3D, type Vector3 } from "three";
import { sameItems } from "../../../lib/same-items.ts";
import { newToken } from "../../body/pose/verdict.ts";

/** The mixer's constant scale tracks come out a last place off their keys; this is no tolerance. */
const SCALE_ROUNDING = 8 * Number.EPSILON;

const sameScalar = (a: number, b: number) =>
  Math.abs(a - b) <= SCALE_ROUNDING * Math.max(1, Math.abs(a), Math.abs(b)) &&
  Number.isFinite(a - b);

export const sameScale = (a: Vector3, b: Vector3) =>
  sameScalar(a.x, b.x) && sameScalar(a.y, b.y) && sameScalar(a.z, b.z);

export const morphsOf = (node: Object3D) => (node as Partial<Mesh>).morphTargetInfluences;

interface EvidenceRow {
  node: Object3D;
  /** Position and rotation. */
  place: number[];
  scale: Vector3;
  morphs: number[] | undefined;
}

/** How the visible nodes must look to show a pose of the planning actor. Opaque. */
export type PoseEvidence = Readonly<object>;

const evidence = new WeakMap<PoseEvidence, { character: object; rows: EvidenceRow[] }>();

const placeOf = ({ position: p, quaternion: q }: Object3D) => [p.x, p.y, p.z, q.x, q.y, q.z, q.w];

/** For the sandbox alone; `nodes` leads from each visible node to its copy. */
export function mintPoseEvidence(
  character: object,
  nodes: ReadonlyMap<Object3D, Object3D>,
): PoseEvidence {
  const rows = Array.from(nodes, ([node, copy]) => ({
    node,
    place: placeOf(copy),
    scale: copy.scale.clone(),
    morphs: morphsOf(copy)?.slice(),
  }));
  const token = newToken();
  evidence.set(token, { character, rows });
  return token;
}

const isShown = ({ node, place, scale, morphs }: EvidenceRow) =>
  sameItems(placeOf(node), place) &&
  sameScale(node.scale, scale) &&
  (!morphs || sameItems(morphsOf(node) ?? [], morphs));

/** Tells bone scales that a sandbox published from an outside edit of the rig. */
export interface PlanningPoseAuthority {
  /** Whether the visible nodes show exactly that pose. */
  matches(token: PoseEvidence): boolean;
  /** `fallback` counts for a bone of which no scale was accepted yet. */
  scaleCurrent(node: Object3D, fallback: Vector3): boolean;
  accept(token: PoseEvidence): boolean;
  captureCheckpoint(): object;
  /** Undoes itself unless `current` holds with the saved scales in place. */
  restoreCheckpoint(token: object, current: () => boolean): boolean;
  releaseCheckpoint(token: object): boolean;
  /** Rises with every change of the accepted scales. */
  readonly revision: number;
}

export function createPlanningPoseAuthority(character: object): PlanningPoseAuthority {
  type Scales = ReadonlyMap<Object3D, Vector3>;
  // A table is replaced, never edited, so checkpoints can share it.
  let scales: Scales = new Map();
  let revision = 0;
  const saved = new WeakMap<object, Scales>();
  const install = (table: Scales) => {
    scales = table;
    revision++;
  };
  const shownRows = (token: PoseEvidence) => {
    const entry = evidence.get(token);
    return entry?.character === character && entry.rows.every(isShown) ? entry.rows : null;
  };
  return {
    matches: (token) => shownRows(token) !== null,
    scaleCurrent: (node, fallback) => sameScale(node.scale, scales.get(node) ?? fallback),
    accept(token) {
      const bones = shownRows(token)?.filter(({ node }) => node instanceof Bone);
      if (bones) install(new Map(bones.map(({ node, scale }) => [node, scale])));
      return bones !== undefined;
    },
    captureCheckpoint() {
      const token = newToken();
      saved.set(token, scales);
      return token;
    },
    restoreCheckpoint(token, current) {
      const [before, table] = [scales, saved.get(token)];
      if (!table) return false;
      install(table);
      if (current()) return true;
      install(before);
      return false;
    },
    releaseCheckpoint: (token) => saved.delete(token),
    get revision() {
      return revision;
    },
  };
}
