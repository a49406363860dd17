/** Whether the ground carries all paws of a pet. */
import type { PawPlace } from "../model/footprint.ts";
import { allowedHit, type Body, findPlane, type Ground, type Support } from "./ground.ts";
import { STEEPEST_NORMAL_Y } from "./ground-tiles.ts";
import {
  measuredPaws,
  type PawGroup,
  type PawPose,
  plainLayout,
  ringAround,
} from "./paw-layouts.ts";
import { type PetSurfaceHit, SUPPORT_NORMAL_Y } from "./pet-geometry.ts";

const MAX_SPREAD = 0.07;
const RING_RADII = [0.003, 0.006];

interface PawTest {
  probe(place: PawPlace): PetSurfaceHit | undefined;
  allows(hit: PetSurfaceHit): boolean;
  /** How uneven architecture may be and still count as flat. */
  flatness: number;
  ringsLeft: number;
  /** Of all that carries the paws so far. */
  lowest: number;
  highest?: PetSurfaceHit;
}

const isArchitecture = ({ kind }: PetSurfaceHit) => kind === "architecture";

function spreadOf(hits: readonly PetSurfaceHit[]): number {
  let [low, high] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const { y } of hits) {
    low = Math.min(low, y);
    high = Math.max(high, y);
  }
  return high - low;
}

/** Only a measured paw stands on the bevel of a floorboard. */
function createProbe(
  { tiles }: Ground,
  { point, yaw }: Body,
  isMeasured: boolean,
): PawTest["probe"] {
  const [sin, cos] = [Math.sin(yaw), Math.cos(yaw)];
  const groundAt = tiles.near(point.y);
  return ({ forward, side }) => {
    const x = point.x + forward * sin + side * cos;
    const z = point.z + forward * cos - side * sin;
    const level = groundAt(x, z, SUPPORT_NORMAL_Y);
    if (level || !isMeasured) return level;
    const steep = groundAt(x, z, STEEPEST_NORMAL_Y);
    return steep && isArchitecture(steep) ? steep : undefined;
  };
}

function carry(test: PawTest, hit: PetSurfaceHit): void {
  test.lowest = Math.min(test.lowest, hit.y);
  if (!test.highest || hit.y > test.highest.y) test.highest = hit;
}

/** A sample that fell into a crack of the floor is carried by the floor all around it. */
function bridge(test: PawTest, missed: PawPlace, radius: number, found: PetSurfaceHit[]): boolean {
  for (const ring of new Set(RING_RADII.map((limit) => Math.min(radius, limit)))) {
    if (test.ringsLeft === 0) return false;
    test.ringsLeft -= 1;
    const hits = ringAround(missed, ring).flatMap((place) => test.probe(place) ?? []);
    if (!hits.every((hit) => isArchitecture(hit) && test.allows(hit))) return false;
    if (hits.length < 4) continue;
    const heights = hits.map(({ y }) => y);
    const [low, high] = [Math.min(...heights), Math.max(...heights)];
    const isLevel = ({ y }: PetSurfaceHit) => y >= low - test.flatness && y <= high + test.flatness;
    if (high - low > test.flatness || !found.every(isLevel)) return false;
    for (const hit of hits) carry(test, hit);
    return true;
  }
  return false;
}

function standsOverCrack(test: PawTest, { samples, radius }: PawGroup, missed: PawPlace): boolean {
  const found = samples.flatMap((place) => test.probe(place) ?? []);
  if (radius === undefined || !found.every(isArchitecture)) return false;
  const isRim = missed !== samples[0];
  return (isRim && spreadOf(found) <= test.flatness) || bridge(test, missed, radius, found);
}

function groupStands(test: PawTest, group: PawGroup): boolean {
  let missed: PawPlace | undefined;
  for (const place of group.samples) {
    const hit = test.probe(place);
    if (hit ? !test.allows(hit) : missed) return false;
    if (hit) carry(test, hit);
    else missed = place;
  }
  return !missed || standsOverCrack(test, group, missed);
}

export interface FootprintOptions extends Support {
  pose?: PawPose;
  /** Asks for the ground that the paws sweep in a turn on the spot. */
  turn?: boolean;
}

/** The highest of the hits that carry the pet, or null where they don't. */
export function footprint(ground: Ground, body: Body, options: FootprintOptions = {}) {
  const { pose = "stand", turn, supportId, plane = findPlane(ground, supportId) } = options;
  const paws = pose === "stand" ? measuredPaws(body.profile, body.size) : undefined;
  const groups = (turn ? paws?.turning : paws?.standing) ?? plainLayout(pose, body.size);
  const support = { supportId, plane };
  let allowed: PetSurfaceHit | undefined;
  const test: PawTest = {
    probe: createProbe(ground, body, paws !== undefined),
    allows(hit) {
      // Most paws stand on one floor.
      if (hit.meshKey === allowed?.meshKey && hit.y === allowed.y) return true;
      if (!allowedHit(ground, hit, support)) return false;
      allowed = hit;
      return true;
    },
    flatness: 0.02 * body.size,
    ringsLeft: 2,
    lowest: Number.POSITIVE_INFINITY,
  };
  for (const group of groups) if (!groupStands(test, group)) return null;
  const { lowest, highest } = test;
  return highest && highest.y - lowest <= MAX_SPREAD ? highest : null;
}
