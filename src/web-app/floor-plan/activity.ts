import { clamp } from "../../lib/numbers.ts";
import { distance, distanceToAny, minus, moved, nearestPoint } from "../../lib/plane.ts";
import { FINE_CLEARANCE, type FloorPlanAnalysis, failure, NO_ENTRANCE } from "./analysis.ts";
import {
  type Adjacency,
  type AnalysisGrid,
  buildAnalysisGrid,
  cellsWhere,
  gridAdjacency,
  shortestPaths,
} from "./analysis-grid.ts";
import {
  type FloorPlan,
  isClearSegment,
  longerSide,
  openingInwardPoint,
  type PlanOpening,
  spanOf,
} from "./floor-plan.ts";

/** How much a window disturbs, where a door disturbs by 1. */
const WINDOW_WEIGHT = 0.66;
const ASSUMPTIONS = [
  "门口为最强扰动源，窗边次之，沿室内可达距离衰减；暖色偏动、冷色偏静",
  "以门1、窗0.66的相对权重作本地估算，不是噪声、分贝或声学计算",
  "墙体与洞口来自当前户型；没有使用最终家具布局，也不由动线颜色反推动静",
];

/** How busy each spot is: most at the doors, less at the windows, and fading with the way from them. */
export function analyseActivity(plan: FloorPlan): FloorPlanAnalysis {
  if (plan.doors.length === 0) return failure("activity", NO_ENTRANCE);
  const grid = buildAnalysisGrid(plan, FINE_CLEARANCE.cell);
  const adjacency = gridAdjacency(plan, grid, FINE_CLEARANCE.cell);
  const fromDoors = walkingDistances(plan, grid, adjacency, plan.doors);
  if (!fromDoors.includes(0)) return failure("activity", "入口附近没有可用分析网格");
  const fromWindows = walkingDistances(plan, grid, adjacency, plan.windows);

  const doorDecay = clamp(0.29 * longerSide(plan), 0.6, 2.2);
  const windowDecay = clamp(0.23 * longerSide(plan), 0.5, 1.65);
  const faded = (metres: number, decay: number) => Math.exp(-((metres / decay) ** 2));
  const values = grid.points.map((_, cell) =>
    Math.max(
      faded(fromDoors[cell], doorDecay),
      WINDOW_WEIGHT * faded(fromWindows[cell], windowDecay),
    ),
  );
  const shown = (cell: number) => Math.min(fromDoors[cell], fromWindows[cell]) < Infinity;
  const indices = triangles(plan, grid, shown);
  return {
    mode: "activity",
    traces: [],
    field: { points: grid.points, values, indices },
    source: null,
    targets: [],
    reason: indices.length > 0 ? "" : "没有可显示的连通区域",
    cells: grid.points.length,
    assumptions: ASSUMPTIONS,
  };
}

/** Along the grid, and straight wherever the opening can be seen, which leaves no facets. */
function walkingDistances(
  plan: FloorPlan,
  grid: AnalysisGrid,
  adjacency: Adjacency,
  openings: PlanOpening[],
): Float64Array {
  const { points, step } = grid;
  const spans = openings.map(spanOf);
  const sources = cellsWhere(grid, (cell) => distanceToAny(points[cell], spans) <= 1.15 * step);
  const { costs } = shortestPaths(grid, adjacency, sources);
  for (const opening of openings) {
    const inward = minus(openingInwardPoint(plan, opening, 0.6 * step), opening.midpoint);
    for (const cell of cellsWhere(grid, (at) => costs[at] < Infinity)) {
      const sill = moved(nearestPoint(points[cell], spanOf(opening)), inward);
      const straight = Math.max(0, distance(points[cell], sill) - 0.5 * step);
      if (straight < costs[cell] && isClearSegment(plan, points[cell], sill, FINE_CLEARANCE.line)) {
        costs[cell] = straight;
      }
    }
  }
  return costs;
}

/** Two for every block of four shown cells that no wall reaches into. */
function triangles(plan: FloorPlan, grid: AnalysisGrid, shown: (cell: number) => boolean) {
  const { points, nx, nz } = grid;
  const clear = (from: number, to: number) =>
    isClearSegment(plan, points[from], points[to], FINE_CLEARANCE.line);
  const corners = cellsWhere(grid, (cell) => cell % nx < nx - 1 && cell < (nz - 1) * nx);
  return corners.flatMap((a) => {
    const [b, c, d] = [a + 1, a + nx, a + nx + 1];
    if (![a, b, c, d].every(shown)) return [];
    const whole = clear(a, b) && clear(a, c) && clear(b, d) && clear(c, d) && clear(b, c);
    return whole ? [a, c, b, b, c, d] : [];
  });
}
