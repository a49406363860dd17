/** Whether a piece of furniture may stand where it was put. Metres; y points up. */
import {
  distanceToAny,
  edgesOf,
  insidePolygon,
  type Point,
  type Polygon,
  segmentsCross,
} from "../../lib/plane.ts";

export type Position = Readonly<Record<"x" | "y" | "z", number>>;
/** Upright, and along the axes. */
export type Box = Readonly<Record<"min" | "max", Position>>;

export type PlacementReason =
  | "furniture-bounds-unavailable"
  | "floor-boundary-unavailable"
  | "wall-collision-data-unavailable"
  | "furniture-not-on-floor"
  | "furniture-outside-floor"
  | "furniture-crosses-floor-boundary"
  | "furniture-wall-collision";

export type PlacementResult = { valid: true } | { valid: false; reason: PlacementReason };

const FLOOR_TOLERANCE = 0.03;
/** A corner of the room may reach this far into the furniture. */
const CORNER_TOLERANCE = 0.003;
const HAIR = 1e-6;
const AXES = ["x", "y", "z"] as const;

const isPosition = (point?: Position) => AXES.every((axis) => Number.isFinite(point?.[axis]));
const isBox = (box?: Box | null): box is Box =>
  isPosition(box?.min) &&
  isPosition(box?.max) &&
  AXES.every((axis) => box!.min[axis] <= box!.max[axis]);

/** A hair smaller than the box, so that a side flush with the outline lies on one side of it. */
const footprint = ({ min, max }: Box): Polygon => [
  [min.x + HAIR, min.z + HAIR],
  [max.x - HAIR, min.z + HAIR],
  [max.x - HAIR, max.z - HAIR],
  [min.x + HAIR, max.z - HAIR],
];

/** What a wall shares with the furniture once that is shrunk by `margin` on every side. */
export function measureWallOverlap(furniture: Box, wall: Box, margin = 0.002) {
  const [x, y, z] = AXES.map(
    (axis) =>
      Math.min(furniture.max[axis] - margin, wall.max[axis]) -
      Math.max(furniture.min[axis] + margin, wall.min[axis]),
  );
  if (y <= 0 || x <= 1e-10 || z <= 1e-10) return { volume: 0, depth: 0 };
  return { volume: x * y * z, depth: Math.min(x, y, z) };
}

const wellInside = (point: Point, polygon: Polygon) =>
  insidePolygon(point, polygon) && distanceToAny(point, edgesOf(polygon)) > CORNER_TOLERANCE;

/** In a room that isn't convex, all four corners may be on the floor and a wall still between them. */
function crossesOutline(corners: Polygon, outline: Polygon): boolean {
  return edgesOf(outline).some(
    (edge) =>
      wellInside(edge[0], corners) || edgesOf(corners).some((side) => segmentsCross(edge, side)),
  );
}

/**
 * The first reason that forbids the place. The floor lies at the height of its first point.
 * Without `onFloor` the furniture may stand higher; `noWalls` accepts an empty list of walls.
 */
export function checkFurniturePlacement(
  furniture: Box | null | undefined,
  floor: readonly Position[] | null | undefined,
  walls: readonly Box[] | null | undefined,
  onFloor = true,
  noWalls = false,
): PlacementResult {
  const refuse = (reason: PlacementReason) => ({ valid: false as const, reason });
  if (!isBox(furniture)) return refuse("furniture-bounds-unavailable");
  if (!floor || floor.length < 3 || !floor.every(isPosition)) {
    return refuse("floor-boundary-unavailable");
  }
  if (!walls || (walls.length === 0 && !noWalls) || !walls.every(isBox)) {
    return refuse("wall-collision-data-unavailable");
  }
  const lift = furniture.min.y - floor[0].y;
  if ((onFloor ? Math.abs(lift) : -lift) > FLOOR_TOLERANCE) return refuse("furniture-not-on-floor");

  const outline = floor.map(({ x, z }): Point => [x, z]);
  const corners = footprint(furniture);
  if (!corners.every((corner) => insidePolygon(corner, outline))) {
    return refuse("furniture-outside-floor");
  }
  if (crossesOutline(corners, outline)) return refuse("furniture-crosses-floor-boundary");
  if (walls.some((wall) => measureWallOverlap(furniture, wall).volume > 0)) {
    return refuse("furniture-wall-collision");
  }
  return { valid: true };
}
