/** Places where a pet might appear, spread over the room. They only propose: its paws decide. */
import { type Box3, Vector3 } from "three";
import { clamp } from "../../../../lib/numbers.ts";
import { isFinitePoint } from "../../../room-model/floor-graph-port.ts";

const WALL_MARGIN = 0.24;
const GRID_STEP = 0.1;
const MAX_GRID_STEPS = 59;

export function distinctPoints(points: readonly Vector3[]): Vector3[] {
  const seen = new Set<string>();
  return points.filter((point) => {
    const key = isFinitePoint(point) && point.toArray().join();
    return key && !seen.has(key) && seen.add(key);
  });
}

/** Copies: the first point, and then always the one that lies furthest from all before it. */
export function spreadPetSpawnCandidates(points: readonly Vector3[], limit = 64): Vector3[] {
  const rows = points.filter(isFinitePoint);
  const selected: Vector3[] = [];
  /** Squares of distances on the ground; below zero for a row that was taken. */
  const nearest = new Float64Array(rows.length).fill(Number.POSITIVE_INFINITY);
  for (let next = 0; next >= 0 && selected.length < limit && rows.length; ) {
    const { x, y, z } = rows[next];
    const isNew = nearest[next] > 0 || !selected.some((each) => each.equals(rows[next]));
    if (isNew) selected.push(new Vector3(x, y, z));
    nearest[next] = -1;
    next = -1;
    let furthest = -1;
    for (let at = 0; at < rows.length; at += 1) {
      if (nearest[at] < 0) continue;
      const row = rows[at];
      const distance = (row.x - x) ** 2 + (row.z - z) ** 2;
      if (distance < nearest[at]) nearest[at] = distance;
      if (nearest[at] > furthest) [next, furthest] = [at, nearest[at]];
    }
  }
  return selected;
}

function gridLine(from: number, to: number): number[] {
  const steps = clamp(Math.ceil((to - from) / GRID_STEP), 1, MAX_GRID_STEPS);
  return Array.from({ length: steps + 1 }, (_, at) => from + ((to - from) * at) / steps);
}

/** From a grid within the bounds, at one height; no geometry is read. `preferred` comes first. */
export function nominatePetFloor(
  bounds: Box3,
  referenceY: number,
  preferred?: Vector3 | null,
  { limit = 64 } = {},
): Vector3[] {
  const inner = bounds.clone().expandByVector(new Vector3(-WALL_MARGIN, 0, -WALL_MARGIN));
  const { min, max } = inner;
  if (inner.isEmpty() || !isFinitePoint(min) || !isFinitePoint(max)) return [];
  const isInside =
    preferred && isFinitePoint(preferred) && inner.containsPoint(preferred.clone().setY(min.y));
  const grid = gridLine(min.x, max.x).flatMap((x) =>
    gridLine(min.z, max.z).map((z) => new Vector3(x, referenceY, z)),
  );
  return spreadPetSpawnCandidates(
    isInside ? [preferred.clone().setY(referenceY), ...grid] : grid,
    limit,
  );
}
