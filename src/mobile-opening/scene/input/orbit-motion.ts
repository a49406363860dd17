import { clamp } from "../../../lib/numbers.ts";
import type { OrbitSettings } from "./orbit-settings.ts";

/** The five independent motions of the camera. Zoom moves on its logarithm, so that it feels even. */
export const AXES = ["yaw", "pitch", "zoomLog", "panX", "panY"] as const;
export type AxisName = (typeof AXES)[number];

export interface Axis {
  /** What the view shows. */
  shown: number;
  /** Where the input has put the axis, before its limits. */
  raw: number;
  /** Per second. */
  velocity: number;
}

export interface Bounds {
  min: number;
  max: number;
  /** How far a pulled axis can stretch past its bounds; 0 for a hard stop. */
  extent: number;
}

export const MAX_YAW = 1e7;

/** An axis rests once it is this close to its target … */
const SETTLE_DISTANCE = 0.00004;
/** … and this slow, per second. */
const SETTLE_SPEED = 0.0004;

/** Pan stretches a little; a locked pan stays centred. */
function panBounds(limit: number): Bounds {
  return { min: -limit, max: limit, extent: limit > 0 ? clamp(0.12 * limit, 0.025, 0.16) : 0 };
}

export function axisBounds(settings: Readonly<OrbitSettings>): Record<AxisName, Bounds> {
  return {
    yaw: { min: -MAX_YAW, max: MAX_YAW, extent: 0 },
    pitch: { min: settings.minPitch, max: settings.maxPitch, extent: 0 },
    zoomLog: { min: Math.log(settings.minZoom), max: Math.log(settings.maxZoom), extent: 0 },
    panX: panBounds(settings.panLimitX),
    panY: panBounds(settings.panLimitY),
  };
}

/** The identity inside the bounds; past an edge it gives way ever less and never exceeds the extent. */
export function rubber(value: number, { min, max, extent }: Bounds): number {
  const edge = clamp(value, min, max);
  if (extent === 0 || edge === value) return edge;
  const beyond = value - edge;
  return edge + Math.sign(beyond) * extent * (1 - Math.exp((-Math.abs(beyond) * 0.38) / extent));
}

/** Pulls an axis towards `target` for `seconds`. Exact for any step, so independent of the frame rate. */
export function stepSpring(
  axis: Axis,
  target: number,
  seconds: number,
  { stiffness, damping }: { stiffness: number; damping: number },
  { min, max, extent }: Bounds,
) {
  const offset = axis.shown - target;
  const speed = axis.velocity;
  const decay = Math.exp(-damping * stiffness * seconds);
  if (damping === 1) {
    const pull = speed + stiffness * offset;
    axis.shown = target + (offset + pull * seconds) * decay;
    axis.velocity = (speed - stiffness * pull * seconds) * decay;
  } else {
    const frequency = stiffness * Math.sqrt(1 - damping ** 2);
    const pull = (speed + damping * stiffness * offset) / frequency;
    const cos = Math.cos(frequency * seconds);
    const sin = Math.sin(frequency * seconds);
    axis.shown = target + decay * (offset * cos + pull * sin);
    axis.velocity = decay * (speed * cos - (damping * stiffness * pull + frequency * offset) * sin);
  }
  const held = clamp(axis.shown, min - extent, max + extent);
  if (held !== axis.shown) {
    axis.shown = held;
    axis.velocity = 0;
  }
  if (settled(axis, target)) {
    axis.shown = target;
    axis.velocity = 0;
  }
}

export function settled({ shown, velocity }: Axis, target: number): boolean {
  return Math.abs(shown - target) <= SETTLE_DISTANCE && Math.abs(velocity) <= SETTLE_SPEED;
}

/** A thrown view first slows down fast, then glides: two decays, per second, and the share of the fast one. */
const COAST_FAST = 18;
const COAST_SLOW = 7;
const COAST_FAST_SHARE = 0.6;

/** How far a throw goes in all, in seconds of its initial speed. */
export const COAST_DISTANCE = COAST_FAST_SHARE / COAST_FAST + (1 - COAST_FAST_SHARE) / COAST_SLOW;

/** Way travelled and speed left after `elapsed` seconds, for an initial speed of 1. */
export function coastAt(elapsed: number): { distance: number; speed: number } {
  const fast = Math.exp(-COAST_FAST * elapsed);
  const slow = Math.exp(-COAST_SLOW * elapsed);
  return {
    distance:
      (COAST_FAST_SHARE * (1 - fast)) / COAST_FAST +
      ((1 - COAST_FAST_SHARE) * (1 - slow)) / COAST_SLOW,
    speed: COAST_FAST_SHARE * fast + (1 - COAST_FAST_SHARE) * slow,
  };
}
