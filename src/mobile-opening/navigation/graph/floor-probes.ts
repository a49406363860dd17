import type { Box3, Vector3 } from "three";
import { NEIGHBOURS } from "../../../lib/neighbours.ts";
import { FOOTPRINT_RADIUS } from "../../room-model/floor/step-support.ts";
import type { LatticeNode, StandingPoint } from "../../room-model/floor-graph-port.ts";
import { flatDistance, reversed, sampleAt } from "./polylines.ts";

/** Charges one sample to a budget; false ends the edge that asked. */
export type TakeSample = () => boolean;

/** All that a graph knows of its floor. */
export interface FloorProbes {
  /** The root point of a body that stands there. */
  clear(x: number, z: number): StandingPoint | null;
  /** The proved samples of the straight way, both ends included. */
  segment(a: Vector3, b: Vector3, takeSample?: TakeSample): StandingPoint[] | null;
}

/** Metres. */
export const EDGE_SPACING = 0.075;
export const LATTICE_STEP = 0.3;
export const MAX_NODES = 900;

/** The four straight ones first. */
export const NEIGHBOUR_CELLS = [...NEIGHBOURS, [1, 1], [1, -1], [-1, 1], [-1, -1]] as const;

export const cellKey = (x: number, z: number) => `${x},${z}`;

/** Whether a body there stays within the bounds; false for NaN. */
export const fitsWithin = ({ min, max }: Box3, x: number, z: number) =>
  x >= min.x + FOOTPRINT_RADIUS &&
  x <= max.x - FOOTPRINT_RADIUS &&
  z >= min.z + FOOTPRINT_RADIUS &&
  z <= max.z - FOOTPRINT_RADIUS;

/** Probes whose edges hold when every sample along them does. */
export function sampledProbes(clear: FloorProbes["clear"]): FloorProbes {
  return {
    clear,
    segment(a, b, takeSample) {
      const count = Math.max(1, Math.ceil(flatDistance(a, b) / EDGE_SPACING));
      const samples: StandingPoint[] = [];
      for (let at = 0; at <= count; at += 1) {
        const sample = takeSample?.() === false ? null : clear(...sampleAt(a, b, at, count));
        if (!sample) return null;
        samples.push(sample);
      }
      return samples;
    },
  };
}

export const latticeNode = (point: StandingPoint, x: number, z: number): LatticeNode => ({
  point,
  x,
  z,
  links: [],
  segments: new Map(),
  shortcuts: new Map(),
});

export function link(from: LatticeNode, to: LatticeNode, edge: StandingPoint[]): void {
  from.links.push(to);
  to.links.push(from);
  from.segments.set(to, edge);
  to.segments.set(from, reversed(edge));
}

export function addShortcut(from: LatticeNode, to: LatticeNode, edge: StandingPoint[]): void {
  from.shortcuts?.set(to, edge);
  to.shortcuts?.set(from, reversed(edge));
}
