import { type Mesh, type Object3D, Vector3 } from "three";
import { architectureMeshes, finish, type Plan } from "../geometry/presence-geometry-runtime.ts";
import { isFinitePoint, MAX_STEP, STANDING_LIFT } from "../room-model/floor-graph-port.ts";
import type { FurnitureItem, StructuralCollision } from "../room-model/resident-room.ts";
import type { Faces } from "./coarse/band-triangles.ts";
import { FLOOR_TOLERANCE, findFloorLevels } from "./coarse/floor-levels.ts";
import { ObstacleMap, type Spot } from "./coarse/obstacle-map.ts";
import { straightRoute } from "./coarse/straight-route.ts";
import { WalkGrid } from "./coarse/walk-grid.ts";
import { createWallTests } from "./coarse/wall-tests.ts";
import type { ProjectToFloor } from "./tolvane-floor-projection.ts";

export interface CoarseNavigationOptions {
  architecture: readonly Mesh[];
  furniture: readonly Pick<FurnitureItem, "nodes">[];
  /** Where one may walk at all. */
  bounds: Plan;
  floorY: number;
  project: ProjectToFloor;
  /** Those of the projection. Without them the room has one floor. */
  faces?: Faces;
  isCurrent(): boolean;
  characterHeight?: number;
  /** What the room's action plan says of its structure. It is noted; the live triangles decide. */
  structuralGeometry?: object | null;
}

/** Room that a body needs to either side, as the navigation sidecars' bodies do; metres. */
export const BODY_CLEARANCE = 0.19;
const DEFAULT_HEIGHT = 1.66;
/** How far apart the floor is sounded for holes and steps; metres. */
const SOUNDING = 0.1;
/** Rounding must not refuse a piece of a line that was found clear. */
const ROUNDING = 1e-7;

export const loadedArchitecture = (root: Object3D): Mesh[] =>
  architectureMeshes(root, { allowOverlap: true, orUnmarked: true });

/** Where the floor ends or drops by more than a step, a body is kept away as from a wall. */
function* drawFloorEdges(
  map: ObstacleMap,
  heights: readonly number[],
  floorAt: (spot: Spot) => Vector3 | null,
): Generator<void> {
  const stride = Math.max(1, Math.floor(SOUNDING / map.cell));
  const rowBefore: number[] = [];

  /** NaN where an obstacle stands, undefined where there is no floor. */
  function sound(column: number, row: number): number | undefined {
    if (map.isTaken(column, row)) return Number.NaN;
    const y = floorAt(map.centreOf(column, row))?.y;
    if (y === undefined) return undefined;
    return heights.some((floor) => Math.abs(y - STANDING_LIFT - floor) <= FLOOR_TOLERANCE)
      ? y
      : undefined;
  }

  for (let row = 0; row < map.rows; row += stride) {
    let before = Number.NaN;
    for (let column = 0; column < map.columns; column += stride) {
      const y = sound(column, row);
      const drops = (other: number) => Math.abs((y as number) - other) > MAX_STEP;
      if (y === undefined || drops(before) || drops(rowBefore[column])) map.take(column, row);
      before = y ?? Number.NaN;
      rowBefore[column] = before;
    }
    yield;
  }
}

/**
 * Walking among the real triangles of a room, seen from above: all that reaches between ankle and
 * crown of a body on the floor there is in the way, so rugs are floor and hidden walls are walls. The
 * room must stand still. The walking floor is laid in short steps.
 */
export function* coarseNavigationSteps({
  architecture,
  furniture,
  bounds,
  floorY,
  project,
  faces = new Float32Array(),
  isCurrent,
  characterHeight,
  structuralGeometry,
}: CoarseNavigationOptions): Generator<void, StructuralCollision> {
  const floorAt = ({ x, z }: Spot) => project(new Vector3(x, floorY, z));
  const meshes = new Set([...architecture, ...furniture.flatMap(({ nodes }) => nodes)]);
  const map = new ObstacleMap(bounds);
  const { heights, under } = yield* findFloorLevels(map, faces, floorY, floorAt);
  const bands = heights.map((floor) => {
    return { low: floor + FLOOR_TOLERANCE, high: floor + (characterHeight || DEFAULT_HEIGHT) };
  });
  for (const mesh of meshes) {
    yield* map.drawMesh(mesh, bands, under);
    yield;
  }
  yield* drawFloorEdges(map, heights, floorAt);
  // A taken cell's centre may lie half a diagonal nearer than the triangle that touches it.
  const radius = Math.max(BODY_CLEARANCE - map.cell / Math.SQRT2, map.cell);
  const grid = yield* WalkGrid.build(map, radius, under);
  const walls = createWallTests(architecture, bounds);
  const canAsk = (a: Vector3, b: Vector3) => isFinitePoint(a) && isFinitePoint(b) && isCurrent();

  return {
    destination(point) {
      if (!point || !canAsk(point, point)) return null;
      const standing = floorAt(point);
      return standing && grid.link(standing) !== undefined ? standing : null;
    },
    route(from, to) {
      if (!canAsk(from, to) || !floorAt(from) || !floorAt(to)) return null;
      const points = straightRoute(grid, from, to)?.map(floorAt);
      return points?.every((point) => point !== null) ? points : null;
    },
    bodySegment: (from, to) => canAsk(from, to) && map.isClear(from, to, radius - ROUNDING),
    wallClear: (point) => canAsk(point, point) && walls.isInside(point),
    wallSegment: (from, to) => canAsk(from, to) && walls.staysInside(from, to),
    ...(heights.length > 1 && { steppedFloor: floorAt }),
    diagnostics: {
      cellSize: map.cell,
      clearance: BODY_CLEARANCE,
      floorNodes: grid.size,
      floorHeights: heights,
      plannedStructure: Boolean(structuralGeometry),
    },
  };
}

/** The same at once. */
export const createTolvaneCoarseNavigation = (options: CoarseNavigationOptions) =>
  finish(coarseNavigationSteps(options));
