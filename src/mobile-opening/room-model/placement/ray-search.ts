import { Box3, type Object3D, Vector3 } from "three";
import {
  createGeometryQueries,
  type GeometryQueries,
} from "../../geometry/presence-geometry-runtime.ts";
import { roomMeshes } from "../../geometry/room-meshes.ts";
import { createColumnPreparer } from "../column-preparer.ts";
import { STANDING_LIFT } from "../floor-graph-port.ts";
import type { PositionSearch } from "./position-search.ts";

// biome-ignore format: the centre and its four sides.
const FOOTPRINT = [[0, 0], [0.22, 0], [-0.22, 0], [0, 0.22], [0, -0.22]] as const;
/** How high above the room's lowest point a floor may lie, and how uneven it may be; metres. */
const HIGHEST_FLOOR = 0.16;
const FLATNESS = 0.06;

const queriesOver = (node: Object3D) =>
  createGeometryQueries([{ kind: "furniture", nodes: [node], standable: false }]);

/** A room beyond the budget of one set of queries gets a set for each mesh. */
function roomQueries(root: Object3D): GeometryQueries[] {
  try {
    return [queriesOver(root)];
  } catch {
    return roomMeshes(root).map(queriesOver);
  }
}

/** For a room whose floor has no label: the first candidate with five level hits and nothing above. */
export async function searchByRays(
  { root, bounds, pace, indexing, qualifies }: PositionSearch,
  candidates: readonly Vector3[],
): Promise<Vector3 | null> {
  const floorY = bounds.min.y;
  const top = bounds.max.y + 1;
  const queries = roomQueries(root);
  const useWorker = indexing.useWorker && queries.length === 1;
  const parts = queries.map((geometry) => ({
    geometry,
    columns: createColumnPreparer(geometry, pace, { ...indexing, useWorker }),
  }));

  /** Minus infinity where there is nothing. */
  async function highestAt(x: number, z: number): Promise<number> {
    const [origin, below] = [new Vector3(x, top, z), new Vector3(x, floorY - 1, z)];
    let highest = -Infinity;
    for (const { geometry, columns } of parts) {
      await pace.checkpoint();
      const keys = await columns.prepare(new Box3(below, origin));
      const distance = geometry.targetRayDistance(origin, below, keys);
      highest = Math.max(highest, top - (distance ?? Infinity));
    }
    return highest;
  }

  async function standingPoint({ x, z }: Vector3): Promise<Vector3 | null> {
    const heights: number[] = [];
    for (const [dx, dz] of FOOTPRINT) {
      const y = await highestAt(x + dx, z + dz);
      if (y === -Infinity || y > floorY + HIGHEST_FLOOR) return null;
      heights.push(y);
    }
    const y = Math.max(...heights);
    return y - Math.min(...heights) <= FLATNESS ? new Vector3(x, y + STANDING_LIFT, z) : null;
  }

  try {
    for (const candidate of candidates) {
      const point = await standingPoint(candidate);
      if (point && (await qualifies(point, { floorY, geometry: null, graph: null }))) return point;
    }
    return null;
  } finally {
    for (const { columns } of parts) columns.dispose();
  }
}
