import { type Box3, Vector3 } from "three";
import { clamp } from "../../../lib/numbers.ts";
import { OldestOutMap } from "../../../lib/oldest-out-map.ts";
import { finish, type SurfaceSupport } from "../../geometry/presence-geometry-runtime.ts";
import { type LatticeNode, STANDING_LIFT, type StandingPoint } from "../floor-graph-port.ts";
import { FLOOR_RANGE, FOOTPRINT_RADIUS, navigationStepSupport } from "./step-support.ts";

export interface FloorSampling {
  floorY: number;
  maxStep: number;
  /** The spacing of an ordinary edge's samples. */
  probeStep: number;
  seamRadius: number;
}

/** Work that pauses after each query, and tells of what kind that was. */
export type RouteSteps<Result> = Generator<{ stage: string } | undefined, Result>;
export type FloorSamples = ReturnType<typeof createFloorSamples>;

export const CACHE_ENTRIES = 16_000;
/** The spacing of samples in a narrow gap, and the widest anywhere; metres. */
export const FINE_PROBE = 0.003;
export const COARSE_PROBE = 0.075;
/** How far a point may lie from the node that joins it to a graph; metres. */
export const NODE_REACH = 0.46;

export const planDistance = (a: Vector3, b: Vector3) => Math.hypot(b.x - a.x, b.z - a.z);

/** Evenly spaced places from `a` to `b`, both included. */
export function* probesBetween(a: Vector3, b: Vector3, spacing: number) {
  const gap = clamp(spacing, FINE_PROBE, COARSE_PROBE);
  const count = Math.max(1, Math.ceil(planDistance(a, b) / gap));
  for (let probe = 0; probe <= count; probe += 1) yield a.clone().lerp(b, probe / count);
}

export function linkNodes(a: LatticeNode, b: LatticeNode, samples: StandingPoint[]): void {
  a.links.push(b);
  b.links.push(a);
  a.segments.set(b, samples);
  b.segments.set(a, [...samples].reverse());
}

/** The standing points of a room, remembered until its geometry changes. They are shared: copy them. */
export function createFloorSamples(
  support: SurfaceSupport,
  { min, max }: Box3,
  sampling: FloorSampling,
) {
  const { floorY, maxStep, probeStep, seamRadius } = sampling;
  const known = new OldestOutMap<string, StandingPoint | null>(CACHE_ENTRIES);
  let revision = support.getSupportRevision();
  const keyOf = (x: number, z: number) => `${x.toFixed(5)},${z.toFixed(5)}`;
  const isInside = (x: number, z: number) =>
    Math.min(x - min.x, max.x - x, z - min.z, max.z - z) >= FOOTPRINT_RADIUS;

  function measure(x: number, z: number): StandingPoint | null {
    const hit = navigationStepSupport(support, x, z, floorY, maxStep, seamRadius);
    if (!hit || hit.y < floorY - FLOOR_RANGE || hit.y > floorY + maxStep) return null;
    const { navigationBodyY } = hit;
    if (!support.isBodyClear(x, z, navigationBodyY)) return null;
    return Object.assign(new Vector3(x, hit.y + STANDING_LIFT, z), { navigationBodyY });
  }

  function clear(x: number, z: number): StandingPoint | null {
    if (!isInside(x, z)) return null;
    const key = keyOf(x, z);
    let point = known.get(key);
    if (point === undefined) {
      point = support.batchQueries(() => measure(x, z));
      known.set(key, point);
    }
    return point;
  }

  function* segmentSteps(
    a: Vector3,
    b: Vector3,
    spacing = probeStep,
  ): RouteSteps<StandingPoint[] | null> {
    const points: StandingPoint[] = [];
    for (const { x, z } of probesBetween(a, b, spacing)) {
      const point = clear(x, z);
      yield { stage: "route-clear" };
      if (!point) return null;
      points.push(point);
    }
    return points;
  }

  return {
    ...sampling,
    support,
    buildRevision: revision,
    clear,
    segmentSteps,
    /** The samples from `a` to `b`, or null if one of them is no standing point. */
    segment: (a: Vector3, b: Vector3) => support.batchQueries(() => finish(segmentSteps(a, b))),
    isInside,
    isKnown: (x: number, z: number) => known.has(keyOf(x, z)),
    /** Forgets all samples if the geometry has changed, and answers its revision. */
    refresh(): number {
      const present = support.getSupportRevision();
      if (present !== revision) known.clear();
      revision = present;
      return revision;
    },
  };
}
