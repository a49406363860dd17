import { type Box3, type Mesh, type Object3D, Vector3 } from "three";
import { architectureMeshes } from "../geometry/presence-geometry-runtime.ts";
import { isFinitePoint } from "../room-model/floor-graph-port.ts";
import type { FurnitureItem, StructuralCollision } from "../room-model/resident-room.ts";
import { ObstacleMap, type Spot } from "./coarse/obstacle-map.ts";
import { straightRoute } from "./coarse/straight-route.ts";
import { WalkGrid } from "./coarse/walk-grid.ts";
import { createWallTests } from "./coarse/wall-tests.ts";
import { FLOOR_TOLERANCE, type ProjectToFloor } from "./tolvane-floor-projection.ts";

export interface CoarseNavigationOptions {
  architecture: readonly Mesh[];
  furniture: readonly Pick<FurnitureItem, "nodes">[];
  /** Where one may walk at all. */
  bounds: Box3;
  floorY: number;
  project: ProjectToFloor;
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
/** The deepest step down that the director takes; metres. */
const DEEPEST_STEP = 0.06;
/** Rounding must not refuse a piece of a line that was found clear. */
const ROUNDING = 1e-7;

export const loadedArchitecture = (root: Object3D): Mesh[] =>
  architectureMeshes(root, { allowOverlap: true });

/** Where the floor ends or drops, a body is kept away as from a wall. */
function drawFloorEdges(map: ObstacleMap, floorAt: (spot: Spot) => Vector3 | null): void {
  const stride = Math.max(1, Math.floor(SOUNDING / map.cell));
  const rowBefore: number[] = [];
  for (let row = 0; row < map.rows; row += stride) {
    let before = Number.NaN;
    for (let column = 0; column < map.columns; column += stride) {
      const y = map.isTaken(column, row) ? Number.NaN : floorAt(map.centreOf(column, row))?.y;
      const drops = (other: number) => Math.abs((y as number) - other) > DEEPEST_STEP;
      if (y === undefined || drops(before) || drops(rowBefore[column])) map.take(column, row);
      before = y ?? Number.NaN;
      rowBefore[column] = before;
    }
  }
}

/**
 * Walking among the real triangles of a room, seen from above: all that reaches between ankle and
 * crown is in the way, so rugs are floor and hidden walls are walls. The room must stand still.
 */
export function createTolvaneCoarseNavigation({
  architecture,
  furniture,
  bounds,
  floorY,
  project,
  isCurrent,
  characterHeight,
  structuralGeometry,
}: CoarseNavigationOptions): StructuralCollision {
  const floorAt = ({ x, z }: Spot) => project(new Vector3(x, floorY, z));
  const map = new ObstacleMap(bounds);
  const crown = floorY + (characterHeight || DEFAULT_HEIGHT);
  for (const mesh of new Set([...architecture, ...furniture.flatMap(({ nodes }) => nodes)])) {
    map.drawMesh(mesh, floorY + FLOOR_TOLERANCE, crown);
  }
  drawFloorEdges(map, floorAt);
  // A taken cell's centre may lie half a diagonal nearer than the triangle that touches it.
  const radius = Math.max(BODY_CLEARANCE - map.cell / Math.SQRT2, map.cell);
  const grid = new WalkGrid(map, radius);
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
    diagnostics: {
      cellSize: map.cell,
      clearance: BODY_CLEARANCE,
      floorNodes: grid.size,
      plannedStructure: Boolean(structuralGeometry),
    },
  };
}
