import { Vector3 } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import { flatDistance } from "../../body/standing.ts";

/** How far a straight edge may reach to join a point to a graph; metres. */
const ATTACHMENT_RANGE = 0.46;

/** Of a connector, as it is found and as it is stored. */
export const MAX_POLYLINE_POINTS = 128;

/** Exact: points that differ in the last bit are different points. */
export const pointKey = ({ x, y, z }: Vector3) => `${x},${y},${z}`;
export const isSamePoint = (a: Vector3, b: Vector3) => a.distanceToSquared(b) < 1e-20;
export { flatDistance };

export const toPoint = ([x, y, z]: Readonly<Triple>) => new Vector3(x, y, z);
export const toTriple = ({ x, y, z }: Vector3): Triple => [x, y, z];

export const reversed = <Item>(items: readonly Item[]) => [...items].reverse();

export const pairsOf = <Item>(items: readonly Item[]) =>
  items.slice(1).map((item, at) => [items[at], item] as const);

export const polylineLength = (points: readonly Vector3[]) =>
  pairsOf(points).reduce((length, [a, b]) => length + a.distanceTo(b), 0);

/** Without repeated points; a single one is doubled. */
export function compact(points: readonly Vector3[]): Vector3[] {
  const kept = points.filter((point, at) => at === 0 || !isSamePoint(point, points[at - 1]));
  return kept.length === 1 ? [kept[0], kept[0]] : kept;
}

/** The x and z of sample `at` of a line in `count` pieces; the last lies exactly at its end. */
export function sampleAt(a: Vector3, b: Vector3, at: number, count: number): [number, number] {
  if (at === count) return [b.x, b.z];
  return [a.x + ((b.x - a.x) * at) / count, a.z + ((b.z - a.z) * at) / count];
}

/** The nearest few that a straight edge could reach; equal distances keep their order. */
export function withinReach<Item extends { point: Vector3 }>(
  items: readonly Item[],
  point: Vector3,
  limit: number,
): Item[] {
  return items
    .filter((item) => item.point.distanceTo(point) <= ATTACHMENT_RANGE)
    .sort((a, b) => a.point.distanceTo(point) - b.point.distanceTo(point))
    .slice(0, limit);
}
