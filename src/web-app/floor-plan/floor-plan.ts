/** A home's outline with its doors and windows, in metres. The record's y is negated throughout. */
import {
  between,
  distance,
  distanceToAny,
  distanceToSegment,
  edgesOf,
  insidePolygon,
  minus,
  moved,
  type Point,
  type Polygon,
  type Segment,
  segmentsCross,
  signedArea,
  unit,
} from "../../lib/plane.ts";
import { isRecord } from "../../lib/strict-records.ts";

export interface PlanOpening {
  a: Point;
  b: Point;
  midpoint: Point;
}

export interface FloorPlan {
  outer: Polygon;
  holes: Polygon[];
  /** The first is the entrance. */
  doors: PlanOpening[];
  windows: PlanOpening[];
  min: Point;
  max: Point;
}

const MAX_ENTRIES = 32;
const MAX_CORNERS = 512;

function readPoint(source: unknown): Point | null {
  const usable = Array.isArray(source) && Number.isFinite(source[0]) && Number.isFinite(source[1]);
  return usable ? [source[0], 0 - source[1]] : null;
}

/** A list of [x, y], open or closed, with some area. */
export function readPlanPolygon(source: unknown): Polygon | null {
  if (!Array.isArray(source) || source.length > MAX_CORNERS) return null;
  const points = source.map(readPoint);
  if (!points.every((point) => point !== null)) return null;
  const corners = edgesOf(points).flatMap(([point, next]) =>
    distance(point, next) ? [point] : [],
  );
  return corners.length >= 3 && signedArea(corners) !== 0 ? corners : null;
}

/** Those of the entries that are wide enough and lie in one wall of the outline. */
function readOpenings(source: unknown, outer: Polygon): PlanOpening[] {
  return (Array.isArray(source) ? source : []).slice(0, MAX_ENTRIES).flatMap((entry) => {
    const coords: unknown = entry?.coords;
    const [a, b] = Array.isArray(coords) && coords.length === 2 ? coords.map(readPoint) : [];
    if (!a || !b || distance(a, b) < 0.1) return [];
    const holds = (edge: Segment) => [a, b].every((end) => distanceToSegment(end, edge) <= 0.12);
    return edgesOf(outer).some(holds) ? { a, b, midpoint: between(a, b) } : [];
  });
}

/** Null when the record can't be analysed. */
export function parseFloorPlan(record: unknown): FloorPlan | null {
  if (!isRecord(record) || !isRecord(record.room)) return null;
  const outer = readPlanPolygon(record.room.exterior);
  const interiors = record.room.interiors ?? [];
  if (!outer || !Array.isArray(interiors) || interiors.length > MAX_ENTRIES) return null;
  const holes = interiors.map(readPlanPolygon);
  if (!holes.every((hole) => hole !== null)) return null;
  const bound = (pick: typeof Math.min): Point => [
    pick(...outer.map(([x]) => x)),
    pick(...outer.map(([, y]) => y)),
  ];
  const [min, max] = [bound(Math.min), bound(Math.max)];
  const extents = minus(max, min);
  if (Math.max(...extents) > 100 || Math.min(...extents) < 0.2) return null;
  const [doors, windows] = [record.door, record.window].map((list) => readOpenings(list, outer));
  return { outer, holes, doors, windows, min, max };
}

export const longerSide = ({ min, max }: FloorPlan) => Math.max(...minus(max, min));
export const planCentre = ({ min, max }: FloorPlan) => between(min, max);
export const spanOf = ({ a, b }: PlanOpening): Segment => [a, b];

const wallsOf = new WeakMap<FloorPlan, Segment[]>();

/** The edges of the outline and of the holes; a door counts as wall. */
export function planWallSegments(plan: FloorPlan): Segment[] {
  if (!wallsOf.has(plan)) wallsOf.set(plan, [plan.outer, ...plan.holes].flatMap(edgesOf));
  return wallsOf.get(plan)!;
}

export const wallDistance = (plan: FloorPlan, point: Point) =>
  distanceToAny(point, planWallSegments(plan));

const onFloor = ({ outer, holes }: FloorPlan, point: Point) =>
  insidePolygon(point, outer) && !holes.some((hole) => insidePolygon(point, hole));

export const isWalkablePoint = (plan: FloorPlan, point: Point, clearance: number) =>
  onFloor(plan, point) && wallDistance(plan, point) >= clearance;

/** Exact: two segments that don't cross are nearest at an end of one of them. */
export function isClearSegment(plan: FloorPlan, from: Point, to: Point, clearance: number) {
  const way: Segment = [from, to];
  const apart = (axis: 0 | 1, [a, b]: Segment) =>
    Math.min(a[axis], b[axis]) - Math.max(from[axis], to[axis]) >= clearance ||
    Math.min(from[axis], to[axis]) - Math.max(a[axis], b[axis]) >= clearance;
  const keepsOff = (ends: Segment, other: Segment) =>
    ends.every((end) => distanceToSegment(end, other) >= clearance);
  const clearOf = (wall: Segment) =>
    apart(0, wall) ||
    apart(1, wall) ||
    (keepsOff(way, wall) && keepsOff(wall, way) && !segmentsCross(way, wall));
  return planWallSegments(plan).every(clearOf) && onFloor(plan, from);
}

/** The point so far from the opening's middle, straight into the room. */
export function openingInwardPoint(plan: FloorPlan, opening: PlanOpening, depth: number): Point {
  const off = (edge: Segment) =>
    Math.max(distanceToSegment(opening.a, edge), distanceToSegment(opening.b, edge));
  const [from, to] = edgesOf(plan.outer).reduce((best, e) => (off(e) < off(best) ? e : best));
  // The room lies to the left of an outline that runs counter-clockwise.
  const wall = signedArea(plan.outer) > 0 ? minus(to, from) : minus(from, to);
  const [x, y] = unit(minus(opening.b, opening.a));
  const side = x * wall[0] + y * wall[1] < 0 ? -1 : 1;
  return moved(opening.midpoint, [-y, x], side * depth);
}
