/** Points and polygons of any one plane; which plane, and its unit, is the caller's business. */
import { clamp } from "./numbers.ts";

export type Point = readonly [x: number, y: number];
export type Segment = readonly [Point, Point];
export type Polygon = readonly Point[];

export const minus = (a: Point, b: Point): Point => [a[0] - b[0], a[1] - b[1]];
export const cross = (a: Point, b: Point) => a[0] * b[1] - a[1] * b[0];
export const distance = (a: Point, b: Point) => Math.hypot(a[0] - b[0], a[1] - b[1]);

/** `from`, moved by so many times `way`. */
export const moved = (from: Point, way: Point, times = 1): Point => [
  from[0] + way[0] * times,
  from[1] + way[1] * times,
];

export const between = (a: Point, b: Point, share = 0.5) => moved(a, minus(b, a), share);

/** What has no length has no direction either, and stays as it is. */
export function unit([x, y]: Point): Point {
  const length = Math.hypot(x, y) || 1;
  return [x / length, y / length];
}

/** How far along the segment, from 0 to 1, its nearest point to `point` lies. */
export function nearestShare([x, y]: Point, [a, b]: Segment): number {
  const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
  return clamp(((x - a[0]) * dx + (y - a[1]) * dy) / (dx * dx + dy * dy || 1), 0, 1);
}

export const nearestPoint = (point: Point, segment: Segment) =>
  between(segment[0], segment[1], nearestShare(point, segment));

export const distanceToSegment = (point: Point, segment: Segment) =>
  distance(point, nearestPoint(point, segment));

/** Infinite without segments. */
export const distanceToAny = (point: Point, segments: readonly Segment[]) =>
  segments.reduce((least, segment) => Math.min(least, distanceToSegment(point, segment)), Infinity);

/** Whether each runs from one side of the other to its other side; touching doesn't count. */
export function segmentsCross(first: Segment, second: Segment): boolean {
  const straddles = ([a, b]: Segment, [p, q]: Segment) =>
    cross(minus(b, a), minus(p, a)) * cross(minus(b, a), minus(q, a)) < -1e-12;
  return straddles(first, second) && straddles(second, first);
}

export const edgesOf = (polygon: Polygon): Segment[] =>
  polygon.map((point, at) => [point, polygon[(at + 1) % polygon.length]]);

/** Positive for a polygon that runs counter-clockwise. */
export const signedArea = (polygon: Polygon) =>
  edgesOf(polygon).reduce((sum, [a, b]) => sum + cross(a, b), 0) / 2;

/** A point on the outline itself may count either way. */
export function insidePolygon([x, y]: Point, polygon: Polygon): boolean {
  let inside = false;
  for (let at = 0, before = polygon.length - 1; at < polygon.length; before = at++) {
    const [a, b] = [polygon[before], polygon[at]];
    const spans = a[1] > y !== b[1] > y;
    if (spans && x < a[0] + ((y - a[1]) * (b[0] - a[0])) / (b[1] - a[1])) inside = !inside;
  }
  return inside;
}
