/**
 * How the honeycomb moves under its anchor: dragged on a rubber band, gliding, and drawn onto a cell
 * by a spring. Every step returns a new record. Times are milliseconds, speeds pixels a second.
 */
import { clamp, finiteOr } from "../../../lib/numbers.ts";
import {
  boundOffset,
  type HexLayout,
  isFinitePoint,
  nearestHex,
  offsetForCell,
  type Point,
  RUBBER_LIMIT,
} from "./hex-geometry.ts";

export interface HexMotion {
  phase: "idle" | "dragging" | "inertia" | "spring";
  offset: Point;
  velocity: Point;
  anchor: Point;
  /** The cell on which it last came to rest. */
  selectedIndex: number;
  nearestIndex: number;
  /** Where the spring leads. */
  targetIndex: number | null;
  drag: {
    origin: Point;
    /** The offset at the drag's start, as it would be without the rubber band. */
    rawOffset: Point;
    lastPoint: Point;
    lastTime: number;
    lastMoveTime: number;
  } | null;
}

/** Decay of a glide, per second. */
const FRICTION = 5.4;
const SNAP_SPEED = 80;
const MAX_SPEED = 2200;
/** Angular frequency of the critically damped spring, per second. */
const SPRING = 17;
const REST_DISTANCE = 0.18;
const REST_SPEED = 3;
const SMOOTHING_MS = 35;
const STALE_MS = 90;
const MAX_STEP_MS = 64;

const perAxis = (value: (axis: keyof Point) => number): Point => ({ x: value("x"), y: value("y") });
const still = (): Point => ({ x: 0, y: 0 });
const speedOf = ({ x, y }: Point) => Math.hypot(x, y);
export const distanceBetween = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);
const seconds = (ms: number) => Math.max(0, finiteOr(ms, 0)) / 1000;

function capped(velocity: Point): Point {
  const share = Math.min(1, MAX_SPEED / speedOf(velocity));
  return perAxis((axis) => velocity[axis] * share);
}

const cellIndex = ({ count }: HexLayout, index: number) =>
  Math.min(count - 1, Math.max(0, Number.isInteger(index) ? index : 0));

/** The motion at another offset. */
export function moveTo(layout: HexLayout, motion: HexMotion, offset: Point): HexMotion {
  return {
    ...motion,
    offset,
    nearestIndex: nearestHex(layout, offset, motion.anchor)?.index ?? -1,
  };
}

export function createMotion(
  layout: HexLayout,
  { selectedIndex = 0, anchor = layout.anchor } = {},
): HexMotion {
  const index = cellIndex(layout, selectedIndex);
  return {
    phase: "idle",
    offset: offsetForCell(layout, index, anchor),
    velocity: still(),
    anchor: { ...anchor },
    selectedIndex: index,
    nearestIndex: index,
    targetIndex: null,
    drag: null,
  };
}

export function resizeMotion(
  motion: HexMotion,
  layout: HexLayout,
  { anchor = layout.anchor } = {},
) {
  return createMotion(layout, { selectedIndex: motion.selectedIndex, anchor });
}

/** Takes over any motion without a jump, also in the middle of an overscroll. */
export function beginDrag(
  layout: HexLayout,
  motion: HexMotion,
  point: Point,
  time: number,
): HexMotion {
  if (layout.count === 0 || !isFinitePoint(point) || !Number.isFinite(time)) return motion;
  const edge = boundOffset(layout, motion.offset, motion.anchor);
  const rawOffset = perAxis((axis) => {
    const excess = motion.offset[axis] - edge[axis];
    const slack = 1 - Math.min(RUBBER_LIMIT, Math.abs(excess)) / RUBBER_LIMIT;
    return edge[axis] + excess / Math.max(Number.EPSILON, slack);
  });
  const origin = { ...point };
  const drag = { origin, rawOffset, lastPoint: origin, lastTime: time, lastMoveTime: time };
  return { ...motion, phase: "dragging", velocity: still(), targetIndex: null, drag };
}

export function dragTo(
  layout: HexLayout,
  motion: HexMotion,
  point: Point,
  time: number,
): HexMotion {
  const { drag } = motion;
  if (!drag || !isFinitePoint(point) || !Number.isFinite(time) || time < drag.lastTime)
    return motion;
  const raw = perAxis((axis) => drag.rawOffset[axis] + point[axis] - drag.origin[axis]);
  const offset = boundOffset(layout, raw, motion.anchor, { elastic: true });
  const elapsed = time - drag.lastTime;
  const blend = 1 - Math.exp(-elapsed / SMOOTHING_MS);
  const follow = (axis: keyof Point) => {
    const measured = ((offset[axis] - motion.offset[axis]) * 1000) / elapsed;
    return motion.velocity[axis] + (measured - motion.velocity[axis]) * blend;
  };
  const lastMoveTime = distanceBetween(point, drag.lastPoint) > 0 ? time : drag.lastMoveTime;
  return {
    ...moveTo(layout, motion, offset),
    velocity: elapsed > 0 ? capped(perAxis(follow)) : motion.velocity,
    drag: { ...drag, lastPoint: { ...point }, lastTime: time, lastMoveTime },
  };
}

/** Pulls a drag towards the nearest cell. The next `dragTo` starts from the finger again. */
export function magnetizeMotion(layout: HexLayout, motion: HexMotion): HexMotion {
  if (motion.phase !== "dragging") return motion;
  const { offset } = motion;
  const target = offsetForCell(layout, motion.nearestIndex, motion.anchor);
  const closeness = Math.max(0, 1 - distanceBetween(offset, target) / (0.54 * layout.stepX));
  const pull = 0.42 * closeness ** 1.25;
  return moveTo(
    layout,
    motion,
    perAxis((axis) => offset[axis] + (target[axis] - offset[axis]) * pull),
  );
}

export function releaseMotion(
  layout: HexLayout,
  motion: HexMotion,
  time: number,
  { cancelled = false, reducedMotion = false, magnetic = false } = {},
): HexMotion {
  const { drag, offset, anchor } = motion;
  if (!drag) return motion;
  if (cancelled) return cancelMotion(layout, motion, { immediate: reducedMotion });
  const isFresh = Number.isFinite(time) && time - drag.lastMoveTime <= STALE_MS;
  const velocity = isFresh ? capped(motion.velocity) : still();
  const speed = speedOf(velocity);
  const released = { ...motion, velocity, drag: null };
  const nearest = nearestHex(layout, offset, anchor)?.index ?? motion.selectedIndex;
  const edge = boundOffset(layout, offset, anchor);
  const isOutside = Math.max(Math.abs(edge.x - offset.x), Math.abs(edge.y - offset.y)) > 0.01;
  if (magnetic && !isOutside && !reducedMotion) {
    const ahead = Math.min(0.075, (0.48 * layout.stepX) / Math.max(1, speed));
    const aim = perAxis((axis) => offset[axis] + velocity[axis] * ahead);
    return snapToCell(layout, released, nearestHex(layout, aim, anchor)?.index ?? nearest);
  }
  if (reducedMotion || isOutside || speed <= SNAP_SPEED)
    return snapToCell(layout, released, nearest, { immediate: reducedMotion });
  return { ...released, phase: "inertia", targetIndex: null };
}

export function snapToCell(
  layout: HexLayout,
  motion: HexMotion,
  index: number,
  { immediate = false } = {},
): HexMotion {
  const { anchor } = motion;
  const targetIndex = cellIndex(layout, index);
  if (immediate || layout.count === 0)
    return createMotion(layout, { selectedIndex: targetIndex, anchor });
  const target = offsetForCell(layout, targetIndex, anchor);
  // Started within this bound, the spring cannot overshoot.
  const velocity = perAxis((axis) => {
    const way = target[axis] - motion.offset[axis];
    const bound = Math.min(600, SPRING * Math.abs(way));
    return motion.velocity[axis] * way > 0 ? clamp(motion.velocity[axis], -bound, bound) : 0;
  });
  return { ...motion, phase: "spring", velocity, targetIndex, drag: null };
}

export function cancelMotion(
  layout: HexLayout,
  motion: HexMotion,
  options?: { immediate?: boolean },
) {
  return snapToCell(layout, { ...motion, velocity: still() }, motion.selectedIndex, options);
}

/** The exact solution, so that the path is the same at any frame rate. */
export function advanceSpring(
  offset: Point,
  velocity: Point,
  target: Point,
  ms: number,
  frequency = SPRING,
) {
  const t = seconds(ms);
  const omega = Math.max(1, finiteOr(frequency, SPRING));
  const decay = Math.exp(-omega * t);
  const error = perAxis((axis) => offset[axis] - target[axis]);
  const drift = perAxis((axis) => (velocity[axis] + omega * error[axis]) * t);
  return {
    offset: perAxis((axis) => target[axis] + (error[axis] + drift[axis]) * decay),
    velocity: perAxis((axis) => (velocity[axis] - omega * drift[axis]) * decay),
  };
}

export function advanceInertia(offset: Point, velocity: Point, ms: number) {
  const decay = Math.exp(-FRICTION * seconds(ms));
  return {
    offset: perAxis((axis) => offset[axis] + (velocity[axis] * (1 - decay)) / FRICTION),
    velocity: perAxis((axis) => velocity[axis] * decay),
  };
}

function glide(layout: HexLayout, motion: HexMotion, ms: number): HexMotion {
  const { offset, velocity } = advanceInertia(motion.offset, motion.velocity, ms);
  const hitsEdge = distanceBetween(boundOffset(layout, offset, motion.anchor), offset) > 0;
  const shown = boundOffset(layout, offset, motion.anchor, { elastic: true });
  const next = { ...moveTo(layout, motion, shown), velocity };
  return hitsEdge || speedOf(velocity) <= SNAP_SPEED
    ? snapToCell(layout, next, next.nearestIndex)
    : next;
}

function spring(layout: HexLayout, motion: HexMotion, ms: number): HexMotion {
  const { anchor } = motion;
  const selectedIndex = motion.targetIndex ?? motion.selectedIndex;
  const target = offsetForCell(layout, selectedIndex, anchor);
  const { offset, velocity } = advanceSpring(motion.offset, motion.velocity, target, ms);
  const rests = distanceBetween(offset, target) <= REST_DISTANCE && speedOf(velocity) <= REST_SPEED;
  return rests
    ? createMotion(layout, { selectedIndex, anchor })
    : { ...moveTo(layout, motion, offset), velocity };
}

export function advanceMotion(layout: HexLayout, motion: HexMotion, elapsedMs: number): HexMotion {
  const step = clamp(finiteOr(elapsedMs, 0), 0, MAX_STEP_MS);
  if (step === 0) return motion;
  if (motion.phase === "inertia") return glide(layout, motion, step);
  return motion.phase === "spring" ? spring(layout, motion, step) : motion;
}
