import {
  cross,
  distanceToAny,
  edgesOf,
  minus,
  type Point,
  type Polygon,
} from "../../../lib/plane.ts";

/** How a load lies to what supports it, seen from above. */
export interface SupportProjection {
  /** Convex, as [x, z] pairs in order. */
  hull: Polygon;
  inside: boolean;
  /** Metres to the hull's edge; negative outside, −∞ without a load point. */
  signedEdgeDistance: number;
}

type WorldPoint = readonly number[];

const onFloor = ([x, , z]: WorldPoint): Point => [x, z];

const turn = (a: Point, b: Point, c: Point) => cross(minus(b, a), minus(c, a));

function halfHull(sorted: readonly Point[]): Point[] {
  const chain: Point[] = [];
  for (const point of sorted) {
    while (chain.length > 1 && turn(chain.at(-2)!, chain.at(-1)!, point) <= 0) chain.pop();
    chain.push(point);
  }
  return chain.slice(0, -1);
}

function convexHull(points: readonly Point[]): Polygon {
  const sorted = [...points].sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  return [...halfHull(sorted), ...halfHull([...sorted].reverse())];
}

/** Null unless the points are finite and enclose an area. */
export function inspectOriginalSupportProjection(
  points: readonly WorldPoint[],
  load?: WorldPoint | null,
): SupportProjection | null {
  if (!points.every((point) => point.every(Number.isFinite))) return null;
  const hull = convexHull(points.map(onFloor));
  if (hull.length < 3) return null;
  if (!load?.every(Number.isFinite)) return { hull, inside: false, signedEdgeDistance: -Infinity };
  const point = onFloor(load);
  const edges = edgesOf(hull);
  const inside = edges.every(([a, b]) => turn(a, b, point) >= 0);
  return { hull, inside, signedEdgeDistance: (inside ? 1 : -1) * distanceToAny(point, edges) };
}
