import { distance, type Point } from "../../lib/plane.ts";
import { buildAnalysisGrid, gridAdjacency, nearestCell, shortestPaths } from "./analysis-grid.ts";
import { type FloorPlan, isClearSegment, openingInwardPoint, wallDistance } from "./floor-plan.ts";
import { finishFlowPath, shortenPath, withoutRepeats } from "./paths.ts";

/** Metres between a wall and the middle of somebody who walks past it. */
export const WALKING_CLEARANCE = 0.24;

export type Walkways = NonNullable<ReturnType<typeof findWalkways>>;

/** Where one gets from the entrance, and at what cost. Null when no cell lies behind that door. */
export function findWalkways(plan: FloorPlan) {
  const grid = buildAnalysisGrid(plan, WALKING_CLEARANCE);
  const { points } = grid;
  const [door] = plan.doors;
  const entrance = nearestCell(grid, openingInwardPoint(plan, door, 0.32));
  if (entrance < 0 || distance(points[entrance], door.midpoint) > 3 * grid.step + 0.32) return null;

  const adjacency = gridAdjacency(plan, grid, WALKING_CLEARANCE);
  const wallDistances = points.map((point) => wallDistance(plan, point));
  // Dear near the walls, which keeps a line in the middle of a passage.
  const weights = wallDistances.map((away) => 1 + 0.07 / Math.max(0.15, away) ** 2);
  const { costs } = shortestPaths(grid, adjacency, [entrance], weights);

  const clear = (from: Point, to: Point) => isClearSegment(plan, from, to, WALKING_CLEARANCE);
  const nearest = (point: Point, filter = (_: number) => true) =>
    nearestCell(grid, point, (cell) => costs[cell] < Infinity && filter(cell));

  function leg(from: Point, to: Point): Point[] {
    if (clear(from, to)) return [from, to];
    const search = shortestPaths(grid, adjacency, [nearest(from)], weights);
    const centres: Point[] = [];
    for (let cell = nearest(to); cell >= 0; cell = search.previous[cell])
      centres.push(points[cell]);
    const path = shortenPath(plan, centres.reverse(), WALKING_CLEARANCE);
    if (!clear(from, path[0]) || !clear(path.at(-1)!, to)) return [];
    return withoutRepeats([from, ...path, to], 0.001);
  }

  /** A line through all the stops; empty when one can't be reached from the one before. */
  function route(stops: readonly Point[]): Point[] {
    const legs = stops.slice(1).map((stop, at) => leg(stops[at], stop));
    if (legs.some(({ length }) => length === 0)) return [];
    const joined = legs.flatMap((path, at) => (at === 0 ? path : path.slice(1)));
    return finishFlowPath(plan, joined, WALKING_CLEARANCE);
  }

  return { plan, grid, points, entrance, costs, wallDistances, clear, nearest, route };
}
