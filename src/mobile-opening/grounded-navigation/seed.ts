/** Finds where a grounded graph starts: a standing point with a proved way out. */
import { type Box3, Vector3 } from "three";
import { abortError } from "../../lib/abort.ts";
import { AROUND } from "../geometry/presence-geometry-runtime.ts";
import { LATTICE_STEP } from "../navigation/graph/floor-probes.ts";
import { MAX_SEED_CANDIDATES, seedLattice } from "../navigation/graph/legacy-navigation-support.ts";
import type { GroundedContact, GroundedFloor } from "./floor.ts";

type Direction = readonly [x: number, z: number];

export interface GroundedSeed {
  point: Vector3;
  scanned: number;
  exit: Direction;
  exitPoint: Vector3;
  exitEvidence: { samples: number; spacing: number; revision: string };
  contact: GroundedContact;
  nomination?: "bounded-supported-fallback";
  fallbackSweepSamples?: number;
  fallbackSweepBudget?: number;
}

interface Scan {
  floor: GroundedFloor;
  scanned: number;
  /** Samples swept, and how many may be. */
  samples: number;
  budget: number;
  isCurrent(): boolean;
  yieldFn?(): unknown;
}

const PRIMARY_EXITS = [0, 1, 2, 3, 4, 6, 5, 7].map((at) => AROUND[at]);
const FALLBACK_EXITS = Array.from({ length: 16 }, (_, at): Direction => {
  const angle = (at * Math.PI) / 8;
  return [Math.cos(angle), Math.sin(angle)];
});
const FALLBACK_BUDGET = MAX_SEED_CANDIDATES * 128;

export function groundedSeedCandidates(
  bounds: Box3,
  options: { margin?: number; includeCentre?: boolean; includeBoundary?: boolean } = {},
): { x: number; z: number }[] {
  const { margin = 0.35, includeCentre, includeBoundary } = options;
  const centre = bounds.getCenter(new Vector3());
  const { min, max } = bounds.clone().expandByScalar(-margin);
  const boundary = [min.x, centre.x, max.x]
    .flatMap((x) => [min.z, centre.z, max.z].map((z) => ({ x, z })))
    .filter(({ x, z }) => x !== centre.x || z !== centre.z);
  return [
    ...(includeCentre ? [centre] : []),
    ...(includeBoundary ? boundary : []),
    ...seedLattice(bounds, margin),
  ];
}

async function pause({ floor, isCurrent, yieldFn }: Scan): Promise<void> {
  const revision = floor.revision();
  await yieldFn?.();
  if (isCurrent() && floor.revision() === revision) return;
  throw abortError("Grounded seed owner changed during yield");
}

function seedWithExit(scan: Scan, contact: GroundedContact, exit: Direction): GroundedSeed | null {
  const { floor, scanned } = scan;
  const { point } = contact;
  const end = floor.contactAt(point.x + exit[0] * LATTICE_STEP, point.z + exit[1] * LATTICE_STEP);
  if (end.status !== "supported") return null;
  const takeSample = () => scan.samples < scan.budget && ++scan.samples > 0;
  const proof = floor.proveSegment(point, end.point, { takeSample });
  if (proof.status !== "supported") return null;
  const { samples, spacing, revision } = proof;
  if (!scan.isCurrent() || revision !== floor.revision()) return null;
  const exitEvidence = { samples, spacing, revision };
  return { point: point.clone(), scanned, exit, exitPoint: end.point, exitEvidence, contact };
}

async function firstSeed(scan: Scan, places: { x: number; z: number }[], exits: Direction[]) {
  for (const { x, z } of places.slice(0, MAX_SEED_CANDIDATES)) {
    if (!scan.isCurrent()) throw abortError("Grounded seed owner changed");
    if (scan.scanned++ % 8 === 0) await pause(scan);
    const contact = scan.floor.contactAt(x, z);
    if (contact.status !== "supported") continue;
    for (const exit of exits) {
      if (scan.samples >= scan.budget) return null;
      const seed = seedWithExit(scan, contact, exit);
      if (seed) return seed;
    }
  }
  return null;
}

/** The first seed is kept: a later one might lie on a small island of the floor. */
export async function selectGroundedSeed(options: {
  floor: GroundedFloor;
  bounds: Box3;
  current?(): boolean;
  yieldFn?(): unknown;
}): Promise<GroundedSeed> {
  const { floor, bounds, current = () => true, yieldFn } = options;
  function isCurrent(): boolean {
    try {
      return current() === true && floor.isCurrent();
    } catch {
      return false;
    }
  }
  const primary: Scan = { floor, scanned: 0, samples: 0, budget: Infinity, isCurrent, yieldFn };
  const seed = await firstSeed(primary, groundedSeedCandidates(bounds), PRIMARY_EXITS);
  if (seed) return seed;
  const scan = { ...primary, samples: 0, budget: FALLBACK_BUDGET };
  const wider = { margin: floor.policy.bodyRadius, includeCentre: true, includeBoundary: true };
  const fallback = await firstSeed(scan, groundedSeedCandidates(bounds, wider), FALLBACK_EXITS);
  if (fallback) {
    const effort = { fallbackSweepSamples: scan.samples, fallbackSweepBudget: scan.budget };
    return { ...fallback, nomination: "bounded-supported-fallback", ...effort };
  }
  throw new Error(
    scan.samples >= scan.budget
      ? "Grounded seed fallback sweep budget exhausted"
      : "No physically grounded seed and continuous exit in original and bounded fallback budgets",
  );
}
