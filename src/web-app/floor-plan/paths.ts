/** Lines through a plan that keep a clearance from its walls. */
import { between, distance, type Point } from "../../lib/plane.ts";
import { type FloorPlan, isClearSegment } from "./floor-plan.ts";

type Path = readonly Point[];

/** Metres between the points of a finished line, for an even animation. */
const SPACING = 0.08;
const CURVE_PIECES = 32;

const isClearPath = (plan: FloorPlan, path: Path, clearance: number) =>
  path.slice(1).every((point, at) => isClearSegment(plan, path[at], point, clearance));

/** Leaves out every point that lies this close to the one before it. */
export const withoutRepeats = (path: Path, reach: number) =>
  path.filter((point, at) => at === 0 || distance(point, path[at - 1]) > reach);

/** Skips all points that can be seen past, then rounds the corners that are left. */
export function shortenPath(plan: FloorPlan, points: Path, clearance: number): Point[] {
  let path = points.slice(0, 1);
  for (let from = 0; from < points.length - 1; ) {
    let to = points.length - 1;
    while (to > from + 1 && !isClearSegment(plan, points[from], points[to], clearance)) to--;
    path.push(points[to]);
    from = to;
  }
  for (let pass = 0; pass < 3 && path.length > 2; pass++) path = cutCorners(plan, path, clearance);
  return path;
}

function cutCorners(plan: FloorPlan, path: Path, clearance: number): Point[] {
  const cut = [path[0]];
  for (let at = 1; at < path.length - 1; at++) {
    const [before, corner, after] = path.slice(at - 1, at + 2);
    const chord = [between(corner, before, 0.2), between(corner, after, 0.2)];
    const clear = isClearPath(plan, [cut.at(-1)!, ...chord, after], clearance);
    cut.push(...(clear ? chord : [corner]));
  }
  return [...cut, path.at(-1)!];
}

function subdivided(path: Path): Point[] {
  const pieces = path.slice(1).flatMap((to, at) => {
    const length = Math.ceil(distance(path[at], to) / SPACING);
    return Array.from({ length }, (_, piece) => between(path[at], to, piece / length));
  });
  return [...pieces, ...path.slice(-1)];
}

/** Rounds the corners at the waypoints too, and spreads points along the line. */
export function finishFlowPath(plan: FloorPlan, points: Path, clearance: number): Point[] {
  let path = withoutRepeats(points, 0.001);
  for (let pass = 0; pass < 2 && path.length > 2; pass++) path = cutCorners(plan, path, clearance);
  return subdivided(path);
}

function bezierPoint(controls: Path, share: number): Point {
  if (controls.length === 1) return controls[0];
  const fewer = controls.slice(1).map((point, at) => between(controls[at], point, share));
  return bezierPoint(fewer, share);
}

/** The Bézier curve of these control points; empty when it comes too close to a wall. */
export function clearCurve(plan: FloorPlan, controls: Path, clearance: number): Point[] {
  const curve = Array.from({ length: CURVE_PIECES + 1 }, (_, at) =>
    bezierPoint(controls, at / CURVE_PIECES),
  );
  return isClearPath(plan, curve, clearance) ? curve : [];
}
