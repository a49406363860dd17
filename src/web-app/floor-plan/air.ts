/*
 * Estimates how air would travel from a plan's windows to its doors and returns the lines to
 * display. analyseAir floods the grid from one inlet cell to find the connected cells, relaxes a
 * potential over just those, and turns the potential's differences into one vector a cell. Seeds
 * along a window are then traced through these vectors. The order matters: the averaging and the
 * tracing rely on every cell they use being connected. Input that can't be solved ends early in a
 * failure with its reason.
 */
import {
  between,
  distance,
  distanceToAny,
  minus,
  moved,
  type Point,
  unit,
} from "../../lib/plane.ts";
import { type AnalysisTrace, FINE_CLEARANCE, type FloorPlanAnalysis, failure } from "./analysis.ts";
import {
  type AnalysisGrid,
  buildAnalysisGrid,
  cellAt,
  cellsWhere,
  floodGrid,
  nearestCell,
} from "./analysis-grid.ts";
import { type FloorPlan, isClearSegment, type PlanOpening, spanOf } from "./floor-plan.ts";

const MAX_SWEEPS = 260;
const SETTLED_CHANGE = 2e-5;
const SEEDS = 16;
const MAX_STEPS = 300;
/** Metres. */
const STRIDE = 0.05;
const ASSUMPTIONS = [
  "假设窗口为进风、门洞为出风，求解二维势流",
  "三层高度是同一二维解的展示采样，不是三维CFD",
  "速度仅为播放速度，不输出风速或舒适度结论",
];

/** The flow vector of every cell that the air reaches. */
interface AirFlow {
  plan: FloorPlan;
  grid: AnalysisGrid;
  vectors: Map<number, Point>;
}

/** How air would draw from the windows to the doors, as a potential flow in the plane. */
export function analyseAir(plan: FloorPlan): FloorPlanAnalysis {
  const { windows, doors } = plan;
  if (!windows.length || !doors.length) return failure("air", "需要有效的窗与入口才能推演气流");
  const grid = buildAnalysisGrid(plan, FINE_CLEARANCE.cell);
  // These two cells only test the connection and shape the first guess; solvePotential holds the
  // cells at all windows and doors fixed.
  const [inlet, outlet] = [windows[0], doors[0]].map(({ midpoint }) => cellNear(grid, midpoint));
  if (inlet < 0 || outlet < 0) return failure("air", "洞口附近没有可用流场网格");
  const flood = floodGrid(grid, inlet);
  if (flood[outlet] < 0 || outlet === inlet) return failure("air", "窗与入口之间没有连通区域");

  const reached = cellsWhere(grid, (cell) => flood[cell] >= 0);
  const [source, target] = [grid.points[inlet], grid.points[outlet]];
  const potential = solvePotential(plan, grid, reached, source, target);
  const vectors = new Map(reached.map((cell) => [cell, flowVector(grid, potential, cell)]));
  const traces = windows.slice(0, 2).flatMap((one) => windowTraces({ plan, grid, vectors }, one));
  return {
    mode: "air",
    traces,
    source,
    targets: [target],
    reason: traces.length > 0 ? "" : "当前几何下未得到稳定迹线",
    cells: grid.points.length,
    assumptions: ASSUMPTIONS,
  };
}

/** −1 when the nearest is more than two cells away. */
function cellNear(grid: AnalysisGrid, point: Point, filter?: (cell: number) => boolean): number {
  const cell = nearestCell(grid, point, filter);
  return cell >= 0 && distance(grid.points[cell], point) <= 2 * grid.step ? cell : -1;
}

/** 1 at the windows, 0 at the doors, and the mean of its neighbours everywhere else. */
function solvePotential(
  plan: FloorPlan,
  grid: AnalysisGrid,
  cells: number[],
  inlet: Point,
  outlet: Point,
): Float64Array {
  const potential = new Float64Array(grid.points.length);
  const free: number[] = [];
  for (const cell of cells) {
    const point = grid.points[cell];
    const at = (list: PlanOpening[]) => distanceToAny(point, list.map(spanOf)) <= 1.1 * grid.step;
    // A door cell keeps the array's initial 0 and stays out of the free list, so no sweep changes
    // it. A cell near both openings counts as door.
    if (at(plan.doors)) continue;
    if (at(plan.windows)) potential[cell] = 1;
    else {
      const toDoor = distance(point, outlet);
      // A first guess between the fixed values: 3 m from the inlet and 1 m from the outlet gives 1
      // / (3 + 1) = 0.25.
      potential[cell] = toDoor / (distance(point, inlet) + toDoor);
      free.push(cell);
    }
  }
  let change = Infinity;
  for (let sweep = 0; sweep < MAX_SWEEPS && change >= SETTLED_CHANGE; sweep++) {
    change = 0;
    // In place: later cells of a sweep already see the new values.
    for (const cell of free) {
      // Walls simply contribute no neighbour, so nothing flows through them. The list is never
      // empty, because the flood joined at least two cells.
      const around = grid.neighbours(cell);
      const mean = around.reduce((sum, other) => sum + potential[other], 0) / around.length;
      change = Math.max(change, Math.abs(mean - potential[cell]));
      potential[cell] = mean;
    }
  }
  return potential;
}

function flowVector({ points, neighbours }: AnalysisGrid, potential: Float64Array, cell: number) {
  // Each neighbour pulls in proportion to the drop towards it. With 0.2 m cells, 0.5 here, 0.4 to
  // the right and 0.6 to the left, both add [0.02, 0].
  return neighbours(cell).reduce<Point>(
    (sum, to) => moved(sum, minus(points[to], points[cell]), potential[cell] - potential[to]),
    [0, 0],
  );
}

/** Blended from the four cells around the point. */
function directionAt({ plan, grid, vectors }: AirFlow, point: Point): Point {
  // Whole numbers are cell centres. At 0.55 m with 0.2 m cells, u is 2.25, so columns 2 and 3
  // weigh 0.75 and 0.25.
  const [u, v] = minus(point, plan.min).map((metres) => metres / grid.step - 0.5);
  let sum: Point = [0, 0];
  for (const row of [Math.floor(v), Math.floor(v) + 1]) {
    for (const column of [Math.floor(u), Math.floor(u) + 1]) {
      const vector = vectors.get(cellAt(grid, column, row));
      if (vector) sum = moved(sum, vector, (1 - Math.abs(u - column)) * (1 - Math.abs(v - row)));
    }
  }
  return unit(sum);
}

/** Follows the flow by the midpoint rule until it stalls, meets a wall or reaches a door. */
function streamline(flow: AirFlow, start: Point): Point[] {
  const { plan, grid } = flow;
  const doors = plan.doors.map(spanOf);
  const line = [start];
  while (line.length <= MAX_STEPS) {
    const from = line.at(-1)!;
    const halfway = moved(from, directionAt(flow, from), STRIDE / 2);
    const to = moved(from, directionAt(flow, halfway), STRIDE);
    if (distance(from, to) <= 0.001 || !isClearSegment(plan, from, to, FINE_CLEARANCE.line)) break;
    line.push(to);
    // Tested after the push, so the arriving point is kept. The reach exceeds the 1.1 cells within
    // which the potential is fixed at 0.
    if (distanceToAny(to, doors) <= 1.3 * grid.step) break;
  }
  return line;
}

/** Each line is shown at three heights. */
function windowTraces(flow: AirFlow, { a, b }: PlanOpening): AnalysisTrace[] {
  const { grid, vectors } = flow;
  return Array.from({ length: SEEDS }, (_, seed) => {
    const cell = cellNear(grid, between(a, b, (seed + 0.5) / SEEDS), (at) => vectors.has(at));
    const points = cell < 0 ? [] : streamline(flow, grid.points[cell]);
    // Up to eight points is at most 0.35 m of line, too short to show.
    if (points.length <= 8) return [];
    return [0, 1, 2].map((layer) => ({
      points,
      height: 0.48 + 0.42 * layer,
      energy: points.map(() => 0.7 + 0.1 * layer),
      phase: (seed * 0.618 + layer * 0.27) % 1,
    }));
  }).flat();
}
