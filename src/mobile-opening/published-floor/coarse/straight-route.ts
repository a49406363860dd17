import type { Spot } from "./obstacle-map.ts";
import { COMFORT, LINK_REACH, type WalkGrid } from "./walk-grid.ts";

interface Stop extends Spot {
  clearance: number;
  /** How far a line from here is sure to stay joined to the grid. */
  reach: number;
}

/** How much nearer to an obstacle a straight leg may come than the steps that it replaces; metres. */
const SLACK = 0.015;

/**
 * A leg is as roomy as the steps that it replaces. A long one must also stay on open floor: a slit
 * without nodes is no place where a body may stop.
 */
function isLeg(grid: WalkGrid, from: Stop, to: Stop, tightest: number): boolean {
  const isShort = Math.hypot(to.x - from.x, to.z - from.z) <= from.reach + to.reach;
  const least = isShort ? grid.radius : grid.openClearance;
  return grid.map.isClear(from, to, Math.max(least, tightest - SLACK));
}

/** The farthest stop that a straight leg reaches; the next one always is. */
function farthestStop(grid: WalkGrid, stops: readonly Stop[], from: number): number {
  let tightest = Math.min(COMFORT, stops[from].clearance);
  const tightestUntil = stops
    .slice(from)
    .map(({ clearance }) => (tightest = Math.min(tightest, clearance)));
  let to = stops.length - 1;
  while (to > from + 1 && !isLeg(grid, stops[from], stops[to], tightestUntil[to - from])) to -= 1;
  return to;
}

/** The corners of a walk in few straight legs, both ends included; null if an end is off the floor. */
export function straightRoute(grid: WalkGrid, from: Spot, to: Spot): Spot[] | null {
  const [entry, exit] = [grid.link(from), grid.link(to)];
  if (entry === undefined || exit === undefined) return null;
  if (from.x === to.x && from.z === to.z) return [to];
  if (grid.map.isClear(from, to, Math.max(COMFORT, grid.openClearance))) return [from, to];
  const end = ({ x, z }: Spot): Stop => {
    return { x, z, clearance: grid.map.clearanceAt({ x, z }, COMFORT), reach: 0 };
  };
  const nodes = grid.chain(entry, exit).map((node): Stop => {
    const { x, z } = grid.spotOf(node);
    return { x, z, clearance: grid.clearanceOf(node), reach: LINK_REACH };
  });
  const stops = [end(from), ...nodes, end(to)];
  const corners = [from];
  for (let at = 0; at < stops.length - 1; ) {
    at = farthestStop(grid, stops, at);
    corners.push(stops[at]);
  }
  return corners;
}
