import { Box3, type Mesh, type Object3D, type SkinnedMesh, Vector3 } from "three";
import { attributeVersion } from "../../../lib/attribute-version.ts";
import type { Triple } from "../../../lib/numbers.ts";
import type { GeometryObject } from "../../geometry/presence-geometry-runtime.ts";

/** One mesh near the bed, in numbers alone, so that it can be sent to a worker. */
export interface BedSnapshotMesh {
  /** The live mesh's unique id and name. */
  meshKey: string;
  name: string;
  owner: string;
  kind: GeometryObject["kind"];
  standable: boolean;
  /** In the mesh's own frame. */
  positions: Float64Array<ArrayBuffer>;
  indices: Uint32Array<ArrayBuffer>;
  /** The mesh's world matrix, column by column. */
  matrix: number[];
}

/** The surroundings of a bed; world metres. */
export interface BedWorldSnapshot {
  schema: "bed-world-triangles-v1";
  revision: string;
  /** Tells snapshots of different states of the room apart. */
  signature: string;
  bedId: string;
  /** The box that the meshes were chosen by. */
  region: { min: Triple; max: Triple };
  /** Where the action starts on the floor, and where it ends on the mattress. */
  from: Triple;
  to: Triple;
  kneeCentre: Triple;
  yaw: number;
  floorY: number;
  meshes: BedSnapshotMesh[];
  counts: SnapshotTotals;
}

export interface SnapshotTotals {
  meshes: number;
  vertices: number;
  triangles: number;
  bytes: number;
}

export const BED_WORLD_LIMITS: Readonly<SnapshotTotals> = Object.freeze({
  meshes: 128,
  vertices: 200_000,
  triangles: 300_000,
  bytes: 12 * 1024 * 1024,
});

/** Beyond this, in metres, a coordinate is taken for a fault. */
export const MAX_COORDINATE = 500;

/** Adds a mesh to the totals; false if they are then beyond the limits. */
export function countMesh(
  totals: SnapshotTotals,
  { vertices, indices }: { vertices: number; indices: number },
  limits: SnapshotTotals,
): boolean {
  totals.meshes += 1;
  totals.vertices += vertices;
  totals.triangles += indices / 3;
  totals.bytes += vertices * 24 + indices * 4 + 128;
  return (Object.keys(totals) as (keyof SnapshotTotals)[]).every(
    (total) => totals[total] <= limits[total],
  );
}

export interface BedWorldSource {
  objects: readonly GeometryObject[];
  bedId: string;
  revision: string;
  region: Box3;
  from: Vector3;
  to: Vector3;
  kneeCentre: Vector3;
  yaw: number;
  floorY: number;
  limits?: SnapshotTotals;
}

export type SnapshotProgress =
  | { stage: "snapshot-vertices"; vertices: number; total: number }
  | { stage: "snapshot-indices"; indices: number; total: number };

export interface BedWorldCopy {
  snapshot: BedWorldSnapshot;
  /** Whether all that was copied is still as it was. */
  isCurrent(): boolean;
  /** The snapshot's buffers, for posting it to a worker. */
  transferables: ArrayBuffer[];
}

const VERTICES_PER_STEP = 256;
const INDICES_PER_STEP = 768;

function isValidSource({ objects, region, revision, ...rest }: BedWorldSource): boolean {
  const points = [rest.from, rest.to, rest.kneeCentre];
  return (
    Array.isArray(objects) &&
    region instanceof Box3 &&
    !region.isEmpty() &&
    typeof revision === "string" &&
    revision !== "" &&
    points.every((point) => point instanceof Vector3) &&
    Number.isFinite(rest.yaw) &&
    Number.isFinite(rest.floorY)
  );
}

/** The meshes that reach into the region, each with the first object that owns it. */
function collectMeshes({ objects, region }: BedWorldSource): Map<Mesh, GeometryObject> {
  const owners = new Map<Mesh, GeometryObject>();
  const add = (object: GeometryObject) => (node: Object3D) => {
    if ((node as Mesh).isMesh && !owners.has(node as Mesh)) owners.set(node as Mesh, object);
  };
  for (const object of objects) for (const node of object.nodes) node.traverse(add(object));
  for (const mesh of owners.keys()) {
    mesh.updateWorldMatrix(true, false);
    if (!new Box3().setFromObject(mesh).intersectsBox(region)) owners.delete(mesh);
  }
  return owners;
}

function isDynamic(mesh: Mesh): boolean {
  const isMorphed = mesh.morphTargetInfluences?.some((influence) => influence !== 0);
  return Boolean((mesh as SkinnedMesh).isSkinnedMesh || "isInstancedMesh" in mesh || isMorphed);
}

function* copyPositions({
  geometry,
}: Mesh): Generator<SnapshotProgress, BedSnapshotMesh["positions"]> {
  const { position } = geometry.attributes;
  const total = position.count;
  const positions = new Float64Array(total * 3);
  const point = new Vector3();
  for (let vertices = 0; vertices < total; vertices += 1) {
    if (vertices % VERTICES_PER_STEP === 0) yield { stage: "snapshot-vertices", vertices, total };
    point.fromBufferAttribute(position, vertices).toArray(positions, vertices * 3);
    if (![...point].every((value) => Math.abs(value) <= MAX_COORDINATE)) {
      throw new Error("Invalid environment vertex");
    }
  }
  return positions;
}

function* copyIndices({ geometry }: Mesh): Generator<SnapshotProgress, BedSnapshotMesh["indices"]> {
  const { index, attributes } = geometry;
  const vertices = attributes.position.count;
  const total = index?.count ?? vertices;
  const copied = new Uint32Array(total);
  for (let indices = 0; indices < total; indices += 1) {
    if (indices % INDICES_PER_STEP === 0) yield { stage: "snapshot-indices", indices, total };
    const vertex = index ? index.getX(indices) : indices;
    if (!Number.isInteger(vertex) || vertex < 0 || vertex >= vertices) {
      throw new Error("Invalid environment face");
    }
    copied[indices] = vertex;
  }
  return copied;
}

function worldMatrixOf({ matrixWorld }: Mesh): number[] {
  const matrix = [...matrixWorld.elements];
  const isUsable = matrix.every(Number.isFinite) && Math.abs(matrixWorld.determinant()) >= 1e-12;
  if (!isUsable) throw new Error("Invalid environment transform");
  return matrix;
}

/** Remembers what a mesh is made of; the answer tells whether it still is that, at some place. */
function pin(mesh: Mesh): (matrix: readonly number[]) => boolean {
  const { geometry, parent } = mesh;
  const { position } = geometry.attributes;
  const { index } = geometry;
  const versions = [attributeVersion(position), attributeVersion(index)];
  return (matrix) => {
    mesh.updateWorldMatrix(true, false);
    return (
      mesh.parent === parent &&
      mesh.geometry === geometry &&
      geometry.attributes.position === position &&
      geometry.index === index &&
      attributeVersion(position) === versions[0] &&
      attributeVersion(index) === versions[1] &&
      mesh.matrixWorld.elements.every((value, at) => value === matrix[at])
    );
  };
}

/** Counts a mesh that is about to be copied, or throws if that is too much. */
function admitMesh({ geometry, name }: Mesh, counts: SnapshotTotals, limits: SnapshotTotals): void {
  const vertices = geometry.attributes.position.count;
  const indices = geometry.index?.count ?? vertices;
  if (countMesh(counts, { vertices, indices }, limits) && indices % 3 === 0) return;
  const { vertices: total, triangles, bytes } = counts;
  const totals = JSON.stringify({ vertices: total, triangles, bytes, mesh: name });
  throw new Error(`bed-world-snapshot-budget-exceeded:${totals}`);
}

interface MeshCopy {
  copied: BedSnapshotMesh;
  isCurrent(): boolean;
  /** Another one after any change. */
  state: unknown;
}

function* copyMesh(
  mesh: Mesh,
  { id, kind, standable }: GeometryObject,
): Generator<SnapshotProgress, MeshCopy> {
  const { geometry, uuid: meshKey, name } = mesh;
  // Before the copy: a change between two of its steps leaves it half old and half new.
  const isSame = pin(mesh);
  const versions = [geometry.attributes.position, geometry.index].map(
    (attribute) => attributeVersion(attribute) ?? null,
  );
  const positions = yield* copyPositions(mesh);
  const indices = yield* copyIndices(mesh);
  const matrix = worldMatrixOf(mesh);
  const place = { owner: String(id), kind, standable: standable === true, matrix };
  return {
    copied: { meshKey, name, ...place, positions, indices },
    isCurrent: () => isSame(matrix),
    state: [meshKey, geometry.uuid, ...versions, matrix],
  };
}

/** Copies all triangles around a bed in short steps. */
export function* createBedWorldSnapshotSteps(
  source: BedWorldSource,
): Generator<SnapshotProgress, BedWorldCopy> {
  if (!isValidSource(source)) throw new Error("Invalid bed world snapshot input");
  const { bedId, revision, yaw, floorY, limits = BED_WORLD_LIMITS } = source;
  const [from, to, kneeCentre] = [source.from, source.to, source.kneeCentre].map((point) =>
    point.toArray(),
  );
  const region = { min: source.region.min.toArray(), max: source.region.max.toArray() };
  const counts: SnapshotTotals = { meshes: 0, vertices: 0, triangles: 0, bytes: 0 };
  const copies: MeshCopy[] = [];
  for (const [mesh, owner] of collectMeshes(source)) {
    if (isDynamic(mesh)) {
      throw new Error("Dynamic environment geometry requires an explicit snapshot adapter");
    }
    if (!mesh.geometry.attributes.position) continue;
    admitMesh(mesh, counts, limits);
    copies.push(yield* copyMesh(mesh, owner));
  }
  const meshes = copies.map(({ copied }) => copied);
  const hasBed = meshes.some(({ owner }) => owner === bedId);
  if (!hasBed || !meshes.some(({ kind }) => kind === "architecture")) {
    throw new Error("bed-world-needs-real-bed-and-floor");
  }
  const place = [from, to, kneeCentre, yaw, floorY, region.min, region.max];
  const states = copies.map(({ state }) => state);
  return {
    snapshot: {
      schema: "bed-world-triangles-v1",
      revision,
      signature: JSON.stringify([revision, bedId, ...place, states]),
      bedId,
      region,
      from,
      to,
      kneeCentre,
      yaw,
      floorY,
      meshes,
      counts,
    },
    isCurrent: () => copies.every((copy) => copy.isCurrent()),
    transferables: meshes.flatMap(({ positions, indices }) => [positions.buffer, indices.buffer]),
  };
}
