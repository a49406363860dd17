import { MinHeap } from "../../lib/min-heap.ts";
import { distance, minus, type Point } from "../../lib/plane.ts";
import { type FloorPlan, isClearSegment, isWalkablePoint, longerSide } from "./floor-plan.ts";

export interface AnalysisGrid {
  /** The cells' centres, row after row. */
  points: Point[];
  valid: boolean[];
  step: number;
  /** Columns and rows. */
  nx: number;
  nz: number;
  /** The valid cells above, below and beside it that no wall parts from it. */
  neighbours(index: number): number[];
}

/** The neighbours of every cell, by its index. */
export type Adjacency = readonly (readonly number[])[];

type Offsets = readonly (readonly [columns: number, rows: number])[];
// biome-ignore format: pairs
const SIDES: Offsets = [[0, -1], [0, 1], [-1, 0], [1, 0]];
// biome-ignore format: pairs
const DIAGONALS: Offsets = [[-1, -1], [1, -1], [-1, 1], [1, 1]];

/** −1 outside the grid. */
export const cellAt = ({ nx, nz }: AnalysisGrid, column: number, row: number) =>
  column >= 0 && column < nx && row >= 0 && row < nz ? row * nx + column : -1;

function links(plan: FloorPlan, grid: AnalysisGrid, index: number, ways: Offsets, gap: number) {
  const { points, valid, nx } = grid;
  return ways
    .map(([columns, rows]) => cellAt(grid, (index % nx) + columns, Math.floor(index / nx) + rows))
    .filter((other) => valid[other] && isClearSegment(plan, points[index], points[other], gap));
}

/** About forty cells along the longer side, none smaller than ten centimetres. */
export function buildAnalysisGrid(plan: FloorPlan, clearance: number): AnalysisGrid {
  const step = Math.max(0.1, longerSide(plan) / 40);
  const [nx, nz] = minus(plan.max, plan.min).map((extent) => Math.ceil(extent / step));
  const points = Array.from(
    { length: nx * nz },
    (_, index): Point => [
      plan.min[0] + ((index % nx) + 0.5) * step,
      plan.min[1] + (Math.floor(index / nx) + 0.5) * step,
    ],
  );
  const known: number[][] = [];
  const grid: AnalysisGrid = {
    points,
    valid: points.map((point) => isWalkablePoint(plan, point, clearance)),
    step,
    nx,
    nz,
    neighbours: (index) => (known[index] ??= links(plan, grid, index, SIDES, clearance)),
  };
  return grid;
}

/** With the diagonals, so that a distance spreads as a circle more than as a diamond. */
export const gridAdjacency = (plan: FloorPlan, grid: AnalysisGrid, clearance: number): Adjacency =>
  grid.valid.map((valid, index) =>
    valid ? [...grid.neighbours(index), ...links(plan, grid, index, DIAGONALS, clearance)] : [],
  );

/** The valid cells that pass the filter, in their order. */
export const cellsWhere = (grid: AnalysisGrid, filter: (index: number) => boolean) =>
  grid.valid.flatMap((valid, index) => (valid && filter(index) ? index : []));

/** The first of the nearest valid cells that pass the filter; −1 when none does. */
export function nearestCell(grid: AnalysisGrid, point: Point, filter = (_: number) => true) {
  const away = (index: number) => (index < 0 ? Infinity : distance(grid.points[index], point));
  return cellsWhere(grid, filter).reduce((best, at) => (away(at) < away(best) ? at : best), -1);
}

/** How many steps each cell lies from this one; −1 where no way leads. */
export function floodGrid(grid: AnalysisGrid, start: number): Int32Array {
  const steps = new Int32Array(grid.points.length).fill(-1);
  steps[start] = 0;
  const queue = [start];
  for (const cell of queue) {
    for (const next of grid.neighbours(cell).filter((other) => steps[other] < 0)) {
      steps[next] = steps[cell] + 1;
      queue.push(next);
    }
  }
  return steps;
}

/** Dijkstra from all sources at once. A step costs its length times its two cells' mean weight. */
export function shortestPaths(
  { points }: AnalysisGrid,
  adjacency: Adjacency,
  sources: readonly number[],
  weights?: readonly number[],
) {
  const costs = new Float64Array(points.length).fill(Infinity);
  const previous = new Int32Array(points.length).fill(-1);
  const queue = new MinHeap<[cost: number, cell: number]>();
  const reach = (cell: number, cost: number, from: number) => {
    costs[cell] = cost;
    previous[cell] = from;
    queue.push([cost, cell], cost);
  };
  for (const source of sources) if (source >= 0) reach(source, 0, -1);
  for (let entry = queue.pop(); entry; entry = queue.pop()) {
    const [cost, cell] = entry;
    if (cost !== costs[cell]) continue;
    for (const next of adjacency[cell]) {
      const weight = weights ? (weights[cell] + weights[next]) / 2 : 1;
      const total = cost + distance(points[cell], points[next]) * weight;
      if (total < costs[next]) reach(next, total, cell);
    }
  }
  return { costs, previous };
}
