import { Box3, Ray, Triangle, Vector3 } from "three";
import { Capsule } from "three/addons/math/Capsule.js";
import { UP } from "./axes.ts";
import { bodyBlocker, octree, standingBody } from "./clearance.ts";
import { createIndexStore, type IndexStoreOptions } from "./indexing/index-store.ts";
import type { MeshTriangleIndex } from "./indexing/triangle-index.ts";
import { describeMeshes, ownBounds } from "./mesh-descriptors.ts";
import {
  createMeshRegistry,
  createVerticalRange,
  type GeometryObject,
  type MeshEntry,
} from "./mesh-registry.ts";
import { createRayQueries } from "./ray-queries.ts";
import { createSurfaceScans } from "./surface-scans.ts";

/** The solid that a point lies in. */
export interface PointCollision {
  id?: string;
  meshKey: string;
  point: [x: number, y: number, z: number];
}

export type BedGeometryQueries = ReturnType<typeof createBedGeometryQueries>;

const [ALONG_X, AGAINST_X] = [new Vector3(1, 0, 0), new Vector3(-1, 0, 0)];
const [ALONG_Z, AGAINST_Z] = [new Vector3(0, 0, 1), new Vector3(0, 0, -1)];
const DOWN = new Vector3(0, -1, 0);

const CELL = 0.04;
const MAX_CELLS = 8192;

/**
 * Tells points apart that lie above or below all of a mesh at their spot; so an open mesh doesn't
 * take what it merely surrounds for its inside. Null for a mesh too wide for a grid.
 */
function createEnvelope(index: MeshTriangleIndex, bounds: Box3) {
  const { min, max } = bounds;
  const columns = Math.ceil((max.x - min.x) / CELL) + 1;
  const rows = Math.ceil((max.z - min.z) / CELL) + 1;
  if (!(columns * rows <= MAX_CELLS)) return null;
  const low = new Float32Array(columns * rows).fill(Number.POSITIVE_INFINITY);
  const high = new Float32Array(columns * rows).fill(Number.NEGATIVE_INFINITY);
  const columnOf = (x: number) => Math.floor((x - min.x) / CELL);
  const rowOf = (z: number) => Math.floor((z - min.z) / CELL);
  const triangle = new Triangle();
  for (const face of index.data.order) {
    const { a, b, c } = index.triangle(face, triangle);
    const box = new Box3().setFromPoints([a, b, c]);
    const [left, right] = [Math.max(0, columnOf(box.min.x)), columnOf(box.max.x)];
    const [back, front] = [Math.max(0, rowOf(box.min.z)), rowOf(box.max.z)];
    for (let row = back; row <= front; row += 1) {
      for (let column = left; column <= right; column += 1) {
        const cell = row * columns + column;
        low[cell] = Math.min(low[cell], box.min.y - 1e-5);
        high[cell] = Math.max(high[cell], box.max.y + 1e-5);
      }
    }
  }
  return (point: Vector3) => {
    const cell = rowOf(point.z) * columns + columnOf(point.x);
    return !bounds.containsPoint(point) || point.y < low[cell] || point.y > high[cell];
  };
}

/**
 * Geometry queries as recorded bed actions were tested with. They share the triangles and the ways to
 * them with `createGeometryQueries`, but judge on purpose by older rules: a point is inside a mesh if
 * the first surface around it is seen from within.
 */
export function createBedGeometryQueries(
  objects: readonly GeometryObject[],
  options: Pick<IndexStoreOptions, "maxCachedVertexBytes" | "maxCachedTriangleBytes"> = {},
) {
  const indices = createIndexStore({
    maxCachedTriangleBytes: Number.POSITIVE_INFINITY,
    ...options,
    maxCachedCapsulePlaneBytes: 0,
  });
  const registry = createMeshRegistry(objects, ({ mesh }) => indices.drop(mesh));
  const envelopes = new WeakMap<MeshTriangleIndex, ReturnType<typeof createEnvelope>>();
  const descriptors = describeMeshes(registry);
  const { down, surfaceDown } = createSurfaceScans(registry, indices);
  const { rayDistance } = createRayQueries(registry, indices);
  const normal = new Vector3();
  let pointCollision: PointCollision | null = null;

  /** How far a point lies inside a mesh in some direction; null unless the way leads out of it. */
  function depthTowards(entry: MeshEntry, point: Vector3, direction: Vector3): number | null {
    const index = indices.indexOf(entry);
    const hit = index.nearest(new Ray(point, direction), Number.POSITIVE_INFINITY);
    if (!hit) return null;
    const facing = index.surfaceNormal(hit.face, normal).dot(direction);
    return facing > 0.01 ? hit.distance : null;
  }

  const isEnclosed = (point: Vector3, directions: readonly Vector3[]) =>
    registry
      .nearby(new Box3(point, point))
      .some((entry) =>
        directions.some((direction) => depthTowards(entry, point, direction) !== null),
      );

  function isBlocked(region: Box3, blocks: (triangle: Triangle) => boolean): boolean {
    if (![...region.min, ...region.max].every(Number.isFinite)) return true;
    return registry
      .nearby(region)
      .some((entry) => indices.indexOf(entry).query(region, (triangle) => blocks(triangle)));
  }

  function outsideVerticalEnvelope(entry: MeshEntry, point: Vector3): boolean {
    const index = indices.indexOf(entry);
    let envelope = envelopes.get(index);
    if (envelope === undefined) {
      envelope = createEnvelope(index, ownBounds(entry));
      envelopes.set(index, envelope);
    }
    return envelope?.(point) === true;
  }

  /** A point that just grazes one face is far from the others, but not deep inside. */
  function isDeepInside(entry: MeshEntry, point: Vector3, margin: number): boolean {
    if (outsideVerticalEnvelope(entry, point)) return false;
    const depths = (ways: Vector3[]) =>
      ways.flatMap((way) => depthTowards(entry, point, way) ?? []);
    const ahead = depths([UP, ALONG_X, ALONG_Z]);
    return ahead.length > 0 && Math.min(...ahead, ...depths([DOWN, AGAINST_X, AGAINST_Z])) > margin;
  }

  return {
    /** Whether a point lies in no solid by more than `margin`; see `pointCollision`. */
    pointClear(point: Vector3, margin = 0.002): boolean {
      return registry.batch(() => {
        const solid = registry
          .nearby(new Box3(point, point))
          .find((entry) => isDeepInside(entry, point, margin));
        pointCollision = solid
          ? { id: solid.object.id, meshKey: solid.mesh.uuid, point: point.toArray() }
          : null;
        return !solid;
      });
    },
    get pointCollision() {
      return pointCollision;
    },
    down,
    surfaceDown,
    meshDescriptors: () => descriptors,
    /** Whether a standing body fits. */
    bodyClear(x: number, z: number, feetY: number): boolean {
      const { capsule, torso, region } = standingBody(x, z, feetY);
      const blocks = bodyBlocker(capsule, 0.01);
      const around = [ALONG_X, AGAINST_X, ALONG_Z, AGAINST_Z];
      return registry.batch(() => !isBlocked(region, blocks) && !isEnclosed(torso, around));
    },
    /** Whether nothing reaches deeper than 12 mm into a capsule. */
    capsuleClear(start: Vector3, end: Vector3, radius: number): boolean {
      const capsule = new Capsule(start, end, radius);
      const region = new Box3().setFromPoints([start, end]).expandByScalar(radius);
      const blocks = (triangle: Triangle) => {
        const contact = octree.triangleCapsuleIntersect(capsule, triangle);
        return Boolean(contact && contact.depth > 0.012);
      };
      const middle = capsule.getCenter(new Vector3());
      return registry.batch(
        () => !isBlocked(region, blocks) && !isEnclosed(middle, [ALONG_X, ALONG_Z]),
      );
    },
    rayDistance,
    batch: registry.batch,
    getRevision: registry.getRevision,
    verticalRange: createVerticalRange(registry),
    get triangles() {
      return registry.triangles;
    },
    get indexedMeshes() {
      return indices.size;
    },
    get cachedVertexBytes() {
      return indices.cachedVertexBytes;
    },
    get cachedTriangleBytes() {
      return indices.cachedTriangleBytes;
    },
  };
}
