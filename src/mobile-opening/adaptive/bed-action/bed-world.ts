import { Box3, BufferAttribute, BufferGeometry, Mesh, MeshBasicMaterial, Vector3 } from "three";
import { clamp, isTriple } from "../../../lib/numbers.ts";
import {
  createBedGeometryQueries,
  type MeshSurfaceHit,
  type PointCollision,
} from "../../geometry/presence-geometry-runtime.ts";
import type { BedSkinSampler, SkinInspection } from "./skin-sampler.ts";
import {
  BED_WORLD_LIMITS,
  type BedSnapshotMesh,
  type BedWorldSnapshot,
  countMesh,
  MAX_COORDINATE,
} from "./world-snapshot.ts";

export interface BedSampleOptions {
  /** The height that the sample is looked for around; the mattress end of the action by default. */
  reference?: number;
  maxRise?: number;
  minDrop?: number;
  minNormalY?: number;
}

export interface SupportEvidence {
  point: number[];
  /** Up to the sample that failed, if one did. */
  samples: { x: number; z: number; hit: MeshSurfaceHit | null }[];
}

export type BedCollision = SkinInspection & { environment: PointCollision | null };

/** The oldest entry goes first when there are too many; see `queryMetrics`. */
const MAX_SURFACE_CACHE = 8192;
const MAX_SIGNATURE = 128_000;

function checkSnapshot(snapshot: BedWorldSnapshot): void {
  if (!snapshot) throw new Error("Invalid bed world protocol");
  const { schema, signature, bedId, revision, meshes, region } = snapshot;
  const isKnown =
    schema === "bed-world-triangles-v1" &&
    [signature, bedId, revision].every((text) => typeof text === "string") &&
    signature.length <= MAX_SIGNATURE &&
    Array.isArray(meshes) &&
    meshes.length <= BED_WORLD_LIMITS.meshes;
  if (!isKnown) throw new Error("Invalid bed world protocol");
  const points = [snapshot.from, snapshot.to, snapshot.kneeCentre, region?.min, region?.max];
  const isPlaced = points.every(isTriple) && [snapshot.yaw, snapshot.floorY].every(Number.isFinite);
  if (!isPlaced) throw new Error("Invalid bed world coordinates");
}

function checkMeshes(meshes: readonly BedSnapshotMesh[]): void {
  const totals = { meshes: 0, vertices: 0, triangles: 0, bytes: 0 };
  const keys = new Set<string>();
  for (const mesh of meshes) {
    if (!mesh) throw new Error("Invalid bed world mesh");
    const { meshKey, owner, kind, positions, indices, matrix } = mesh;
    const isValid =
      typeof meshKey === "string" &&
      !keys.has(meshKey) &&
      typeof owner === "string" &&
      ["architecture", "furniture"].includes(kind) &&
      positions instanceof Float64Array &&
      positions.length % 3 === 0 &&
      indices instanceof Uint32Array &&
      indices.length % 3 === 0 &&
      Array.isArray(matrix) &&
      matrix.length === 16 &&
      matrix.every(Number.isFinite);
    if (!isValid) throw new Error("Invalid bed world mesh");
    keys.add(meshKey);
    const vertices = positions.length / 3;
    if (!countMesh(totals, { vertices, indices: indices.length }, BED_WORLD_LIMITS)) {
      throw new Error("bed-world-snapshot-budget-exceeded");
    }
    const isSound =
      positions.every((value) => Math.abs(value) <= MAX_COORDINATE) &&
      indices.every((vertex) => vertex < vertices);
    if (!isSound) throw new Error("Invalid bed world triangle data");
  }
}

/** A mesh that stands where the copied one stood, under its id and name. */
function rebuildMesh({ meshKey, name, positions, indices, matrix }: BedSnapshotMesh): Mesh {
  const geometry = new BufferGeometry().setIndex(new BufferAttribute(indices, 1));
  geometry.setAttribute("position", new BufferAttribute(positions, 3));
  const mesh = new Mesh(geometry, new MeshBasicMaterial());
  Object.assign(mesh, {
    uuid: meshKey,
    name,
    matrixAutoUpdate: false,
    matrixWorldAutoUpdate: false,
  });
  mesh.matrixWorld.fromArray(matrix);
  return mesh;
}

export type BedWorld = ReturnType<typeof createBedWorldFromSnapshot>;

/** Rebuilds the surroundings of a bed, in the page or in a worker, and answers for them. */
export function createBedWorldFromSnapshot(
  snapshot: BedWorldSnapshot,
  { surfaceCacheEntries = MAX_SURFACE_CACHE }: { surfaceCacheEntries?: number } = {},
) {
  checkSnapshot(snapshot);
  checkMeshes(snapshot.meshes);
  const { bedId, revision, floorY } = snapshot;
  const nodes = snapshot.meshes.map(rebuildMesh);
  const bedNodes = nodes.filter((_, at) => snapshot.meshes[at].owner === bedId);
  if (!bedNodes.length || !snapshot.meshes.some(({ kind }) => kind === "architecture")) {
    throw new Error("Missing worker bed/floor geometry");
  }
  const geometry = createBedGeometryQueries(
    snapshot.meshes.map(({ owner, kind, standable }, at) => ({
      id: owner,
      kind,
      standable,
      nodes: [nodes[at]],
    })),
  );
  const [from, to, kneeCentre] = [snapshot.from, snapshot.to, snapshot.kneeCentre].map(
    (point) => new Vector3(...point),
  );
  const region = new Box3(new Vector3(...snapshot.region.min), new Vector3(...snapshot.region.max));
  const boxes = nodes.map((node) => new Box3().setFromObject(node));
  const limit = clamp(surfaceCacheEntries, 0, MAX_SURFACE_CACHE);
  const surfaces = new Map<string, MeshSurfaceHit | null>();
  const metrics = { requests: 0, hits: 0, misses: 0, evictions: 0 };
  let isValid = true;
  let lastCollision: BedCollision | null = null;
  let evidence: SupportEvidence | null = null;

  function sample(x: number, z: number, options: BedSampleOptions = {}): MeshSurfaceHit | null {
    if (!isValid) return null;
    const { reference = to.y, maxRise = 0.08, minDrop = 0.08, minNormalY = 0.86 } = options;
    const key = JSON.stringify([x, z, reference, maxRise, minDrop, minNormalY]);
    metrics.requests += 1;
    const known = surfaces.get(key);
    if (known !== undefined) {
      metrics.hits += 1;
      return known;
    }
    metrics.misses += 1;
    const filter = { objectId: bedId, minNormalY, maxHits: 1 };
    const [hit = null] = geometry.surfaceDown(
      x,
      z,
      reference + maxRise,
      reference - minDrop,
      filter,
    );
    if (limit && surfaces.size >= limit) {
      surfaces.delete(surfaces.keys().next().value!);
      metrics.evictions += 1;
    }
    if (limit) surfaces.set(key, hit);
    return hit;
  }

  /** The ground that all of a small footprint rests on, or null. */
  function supportAt(point: Vector3): { id?: string; y: number } | null {
    const samples: SupportEvidence["samples"] = [];
    evidence = { point: point.toArray(), samples };
    return geometry.batch(() => {
      let last: MeshSurfaceHit | undefined;
      for (const dx of [-0.16, 0, 0.16]) {
        for (const dz of [-0.13, 0, 0.13]) {
          const [x, z] = [point.x + dx, point.z + dz];
          const filter = { minNormalY: 0.86, maxHits: 1 };
          const [hit] = geometry.surfaceDown(x, z, point.y + 0.025, point.y - 0.025, filter);
          samples.push({ x, z, hit: hit ?? null });
          const isLevel =
            hit && (!last || (hit.id === last.id && Math.abs(hit.y - last.y) <= 0.015));
          if (!isLevel) return null;
          last = hit;
        }
      }
      return last ? { id: last.id, y: last.y } : null;
    });
  }

  /** Whether a point of the skin is in the region, not under the floor and in no solid. */
  function isPointClear(point: Vector3): boolean {
    if (!region.containsPoint(point)) return false;
    if (point.y < floorY - 0.002) {
      const filter = { minNormalY: 0.86, maxHits: 8 };
      const floor = geometry
        .surfaceDown(point.x, point.z, floorY + 0.03, floorY - 0.08, filter)
        .find(({ kind }) => kind === "architecture");
      if (floor && point.y < floor.y - 0.002) return false;
    }
    return geometry.pointClear(point, 0.002);
  }

  /** Whether a mesh of the body may touch anything, so that its vertices must be looked at. */
  const mayTouch = (bounds: Box3) =>
    !region.containsBox(bounds) ||
    bounds.min.y < floorY - 0.002 ||
    boxes.some((box) => box.intersectsBox(bounds));

  function invalidate() {
    isValid = false;
    surfaces.clear();
  }

  return {
    /** The mattress. */
    surface: {
      key: bedId,
      nodes: bedNodes,
      getRevision: () => revision,
      isCurrent: () => isValid,
      batch: geometry.batch,
      sample,
    },
    world: {
      revision: () => revision,
      lastCollision: () => lastCollision,
      supportEvidence: () => evidence,
      supportAt,
    },
    /** Whether the actor's whole skin is clear of its surroundings; see `lastCollision`. */
    poseClear(
      _character: unknown,
      { skin }: { skin: Pick<BedSkinSampler, "everyVertex"> },
    ): boolean {
      if (!isValid) return false;
      const result = geometry.batch(() => skin.everyVertex(isPointClear, mayTouch));
      const { pointCollision } = geometry;
      lastCollision = result.clear ? null : { ...result, environment: pointCollision };
      return result.clear;
    },
    from,
    to,
    kneeCentre,
    yaw: snapshot.yaw,
    nodes,
    geometry,
    get lastCollision() {
      return lastCollision;
    },
    get queryMetrics() {
      return { ...metrics, entries: surfaces.size, limit };
    },
    /** Ends the world's answers about the bed and the body. */
    invalidate,
    dispose() {
      invalidate();
      for (const { geometry, material } of nodes) {
        geometry.dispose();
        (material as MeshBasicMaterial).dispose();
      }
    },
  };
}
