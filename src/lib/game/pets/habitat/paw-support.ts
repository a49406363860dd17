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

/** A sample that fell into a crack of the floor is carried by the floor all around it. */
function bridge(test: PawTest, missed: PawPlace, radius: number, found: PetSurfaceHit[]) {
  for (const ring of new Set(RING_RADII.map((limit) => Math.min(radius, limit)))) {
    if (test.ringsLeft === 0) return null;
    test.ringsLeft -= 1;
    const hits = ringAround(missed, ring).flatMap((place) => test.probe(place) ?? []);
    if (!hits.every((hit) => isArchitecture(hit) && test.allows(hit))) return null;
    if (hits.length < 4) continue;
    const heights = hits.map(({ y }) => y);
    const [low, high] = [Math.min(...heights), Math.max(...heights)];
    const isLevel = ({ y }: PetSurfaceHit) => y >= low - test.flatness && y <= high + test.flatness;
    return high - low <= test.flatness && found.every(isLevel) ? [...found, ...hits] : null;
  }
  return null;
}

function groupSupport(test: PawTest, { samples, radius }: PawGroup): PetSurfaceHit[] | null {
  const found: PetSurfaceHit[] = [];
  let missed: PawPlace | undefined;
  for (const place of samples) {
    const hit = test.probe(place);
    if (hit ? !test.allows(hit) : missed) return null;
    if (hit) found.push(hit);
    else missed = place;
  }
  if (!missed) return found;
  if (radius === undefined || !found.every(isArchitecture)) return null;
  const isRim = missed !== samples[0];
  return isRim && spreadOf(found) <= test.flatness ? found : bridge(test, missed, radius, found);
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
  const test: PawTest = {
    probe: createProbe(ground, body, paws !== undefined),
    allows: (hit) => allowedHit(ground, hit, support),
    flatness: 0.02 * body.size,
    ringsLeft: 2,
  };
  const hits: PetSurfaceHit[] = [];
  for (const group of groups) {
    const found = groupSupport(test, group);
    if (!found) return null;
    hits.push(...found);
  }
  if (spreadOf(hits) > MAX_SPREAD) return null;
  return hits.reduce((highest, hit) => (hit.y > highest.y ? hit : highest));
}
