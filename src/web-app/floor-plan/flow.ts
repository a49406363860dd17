/*
 * Works out the lines by which one walks through a home: a main line from the entrance to the
 * foremost destination, and branches to the others. Destinations come from the zones if at least
 * one is readable, otherwise from the remaining openings or the middle of the plan. They are
 * ranked before any line is drawn, since the first shapes the main line and the branches fork from
 * that line. Costs, wall distances and routes all come from one set of walkways, so nothing can
 * start until that is found.
 */
import {
  between,
  distance,
  insidePolygon,
  minus,
  moved,
  type Point,
  type Polygon,
  signedArea,
  unit,
} from "../../lib/plane.ts";
import { type AnalysisTrace, type FloorPlanAnalysis, failure, NO_ENTRANCE } from "./analysis.ts";
import { cellsWhere } from "./analysis-grid.ts";
import { type FloorPlan, openingInwardPoint, planCentre, readPlanPolygon } from "./floor-plan.ts";
import { clearCurve, withoutRepeats } from "./paths.ts";
import { findWalkways, WALKING_CLEARANCE, type Walkways } from "./walkways.ts";

/** A part of the home with a use of its own, such as the kitchen. */
export interface FunctionZone {
  /**
   * Takes precedence: region_exterior is read only when this is null or undefined, not when it is
   * present but unreadable.
   */
  polygon?: unknown;
  region_exterior?: unknown;
}

/** The area of the zone that a cell stands for, by cell, in the order found. */
type Destinations = Map<number, number>;

const MAX_ZONES = 8;
const MAX_TARGETS = 4;
const NO_DESTINATION = "没有可达的目的区域";
const ASSUMPTIONS = [
  "入口缓冲区连接主要目的地，次动线从主干分出；按墙体与洞口避障",
  "优先使用已收到的功能分区；尚无分区时，以已知门窗组织主线、宽敞侧边组织漫游支线",
  "通行中心距墙约24厘米；不作人体净宽校核，未纳入尚未返回的家具",
];

/** How one walks through the home: a main line from the entrance, and branches off it. */
export function analyseFlow(
  plan: FloorPlan,
  zones: readonly FunctionZone[] = [],
): FloorPlanAnalysis {
  if (plan.doors.length === 0) return failure("flow", NO_ENTRANCE);
  const ways = findWalkways(plan);
  if (!ways) return failure("flow", "入口附近没有可用通行网格");
  const { points, costs } = ways;

  const polygons = zones
    .slice(0, MAX_ZONES)
    .map((zone) => readPlanPolygon(zone?.polygon ?? zone?.region_exterior))
    .filter((polygon) => polygon !== null);
  const zoned = polygons.length > 0;
  // Largest area first, and among equals the one costliest to reach. Openings all have area 0, so
  // there the farthest walk becomes the main line.
  const targets = [...(zoned ? zoneDestinations(ways, polygons) : openingDestinations(ways))]
    .sort(([cell, area], [other, otherArea]) => otherArea - area || costs[other] - costs[cell])
    .slice(0, MAX_TARGETS)
    .map(([cell]) => cell);
  const main = targets.length > 0 ? ways.route(waypoints(ways, targets[0])) : [];
  if (main.length < 2) return failure("flow", NO_DESTINATION);

  const drawn = (line: Point[]) => line.length > 1;
  const branches = targets.slice(1).map((cell) => branch(ways, main, points[cell]));
  if (!zoned && !branches.some(drawn)) branches.push(roamingLoop(ways, main));
  return {
    mode: "flow",
    traces: [trace(main, "primary"), ...branches.filter(drawn).map((b) => trace(b, "secondary"))],
    source: points[ways.entrance],
    targets: targets.map((cell) => points[cell]),
    reason: "",
    cells: points.length,
    assumptions: ASSUMPTIONS,
  };
}

function trace(points: Point[], role: AnalysisTrace["role"]): AnalysisTrace {
  const height = role === "primary" ? 0.075 : 0.072;
  return { points, height, energy: points.map(() => 1), phase: 0, role };
}

function zoneDestinations({ nearest, costs, points }: Walkways, zones: Polygon[]): Destinations {
  const found: Destinations = new Map();
  for (const zone of zones) {
    const centre = zone.reduce((sum, corner) => moved(sum, corner, 1 / zone.length), [0, 0]);
    // The mean of the corners of a bent zone can lie outside it, so the cell itself must be
    // inside. The minimum cost keeps it off the entrance.
    const cell = nearest(centre, (at) => costs[at] > 0.4 && insidePolygon(points[at], zone));
    if (cell >= 0 && !found.has(cell)) found.set(cell, Math.abs(signedArea(zone)));
  }
  return found;
}

/** Without zones one walks to the other doors and the windows, or else to the middle. */
function openingDestinations({ plan, nearest, costs, points }: Walkways): Destinations {
  const cells = [...plan.doors.slice(1), ...plan.windows].flatMap((opening) => {
    const cell = nearest(openingInwardPoint(plan, opening, 0.5), (at) => costs[at] > 0.5);
    // The nearest cell may be far off when the opening can't be reached; such an opening is
    // dropped.
    return cell >= 0 && distance(points[cell], opening.midpoint) <= 0.85 ? cell : [];
  });
  if (cells.length === 0) cells.push(nearest(planCentre(plan), (at) => costs[at] > 0.7));
  return new Map(cells.filter((cell) => cell >= 0).map((cell) => [cell, 0]));
}

/** First a few steps straight in, then through the open middle if that is hardly a detour. */
function waypoints(ways: Walkways, destination: number): Point[] {
  const { plan, points, costs, nearest, wallDistances } = ways;
  const [start, goal] = [points[ways.entrance], points[destination]];
  const stops = [start];
  const inside = nearest(openingInwardPoint(plan, plan.doors[0], 0.9));
  // Skipped when the goal is almost there or is reached sooner, as the line would otherwise
  // overshoot and turn back.
  if (distance(points[inside], goal) > 0.35 && costs[inside] < costs[destination]) {
    stops.push(points[inside]);
  }
  const middle = points[nearest(planCentre(plan), (cell) => wallDistances[cell] > 0.42)];
  const rest = middle ? distance(middle, goal) : 0;
  // With 6 m straight to the goal, the way through the middle must stay under 8.1 m. Without a
  // middle, rest is 0 and this fails.
  if (rest > 0.5 && distance(start, middle) + rest < 1.35 * distance(start, goal)) {
    stops.push(middle);
  }
  return withoutRepeats([...stops, goal], 0.15);
}

const heading = (line: Point[], at: number, reach: number) =>
  unit(minus(line[Math.min(line.length - 1, at + reach)], line[Math.max(0, at - reach)]));

/** Leaves the main line in its direction, from the nearest place that can see the goal. */
function branch({ plan, clear, route }: Walkways, main: Point[], goal: Point): Point[] {
  // Of 40 points, those from 10 to 35 qualify. A main line has at least two points, so there is
  // always a candidate.
  const forks = [...main.keys()]
    .filter((at) => at >= 0.25 * main.length && at < 0.9 * main.length)
    .sort((a, b) => distance(main[a], goal) - distance(main[b], goal));
  const at = forks.find((fork) => clear(main[fork], goal)) ?? forks[0];
  const fork = main[at];
  if (distance(fork, goal) <= 0.3) return [];
  // A quarter of the gap, capped: 0.25 m for a gap of 1 m, 0.35 m for 2 m.
  const reach = Math.min(0.35, 0.25 * distance(fork, goal));
  const leaving = moved(fork, heading(main, at, 2), reach);
  const arriving = moved(goal, unit(minus(fork, goal)), reach);
  const curve = clearCurve(plan, [fork, leaving, arriving, goal], WALKING_CLEARANCE);
  // An empty curve came too close to a wall; the route then leads round it.
  return curve.length > 0 ? curve : route([fork, goal]);
}

/** The roomiest spot away from the main line, the more central the better. */
function openSide({ plan, grid, points, costs, wallDistances }: Walkways, main: Point[]) {
  const offsets = points.map((point) => Math.min(...main.map((other) => distance(point, other))));
  // The caps stop extra space from counting. An offset of 1.5, a wall distance of 0.8 and 1 m to
  // the centre score 1.1 × 0.8 − 0.12 = 0.76.
  const score = (cell: number) =>
    Math.min(1.1, offsets[cell]) * Math.min(0.9, wallDistances[cell]) -
    0.12 * distance(points[cell], planCentre(plan));
  const roomy = (cell: number) =>
    costs[cell] < Infinity &&
    wallDistances[cell] > 0.55 &&
    offsets[cell] > 0.75 &&
    distance(points[cell], main[0]) > 1.1;
  return points[cellsWhere(grid, roomy).sort((a, b) => score(b) - score(a))[0]] as
    | Point
    | undefined;
}

/** A stroll out into the open side of the room and back. */
function roamingLoop(ways: Walkways, main: Point[]): Point[] {
  // On a line of 50 points the loop leaves at 16 and returns at 38.
  const [out, back] = [0.32, 0.77].map((share) => Math.floor(share * main.length));
  if (distance(main[0], main.at(-1)!) <= 1.7 || out < 1 || back > main.length - 2) return [];
  const spot = openSide(ways, main);
  if (!spot) return [];
  const [a, b] = [main[out], main[back]];
  const aside = minus(spot, between(a, b));
  // The curve is only drawn towards its inner controls, so 1.4 reaches beyond the spot. The −0.4
  // puts a control behind b, so that the loop rejoins in the main line's direction.
  const controls = [
    a,
    moved(a, heading(main, out, 1), 0.4),
    moved(a, aside, 1.4),
    moved(b, aside, 1.4),
    moved(b, heading(main, back, 1), -0.4),
    b,
  ];
  return clearCurve(ways.plan, controls, WALKING_CLEARANCE);
}
