/**
 * Finds the soil of a potted plant, which is mostly one mesh that says nothing of itself. Soil is a
 * level patch with the pot's wall all around just beneath it; a leaf has air there. The top of a
 * cactus or of a clipped crown looks the same, but no rim rises around it. So the search begins at the
 * lowest patch, which may be a stool or a saucer, and goes up as long as the wall stays closed.
 */
import { Box3, type Mesh, type Triangle, Vector3 } from "three";
import { finish, STEP_ITEMS } from "../../../lib/steps.ts";
import type { Yield } from "../../../lib/yielding.ts";
import {
  type GeometryQueries,
  runQueriesInSlices,
} from "../../geometry/presence-geometry-runtime.ts";
import { pieceGeometry, sampledTriangles } from "../surfaces/piece-geometry.ts";

export interface SoilSpot {
  point: Vector3;
  node: Mesh;
  faceIndex: number;
}

export interface PotSoil {
  /** Of the pot, at the soil. */
  radius: number;
  /** Spread over the soil, from its middle outwards; never empty. */
  spots: SoilSpot[];
}

const LEVEL_NORMAL = 0.87;
/** Metres, as all below. */
export const SOIL_UNEVENNESS = 0.03;
const WALL_DEPTH = 0.03;
const POT_RADIUS = { least: 0.025, most: 0.5 };
/** The heights at which a wall is followed up from a patch, and the least that makes an empty pot. */
const CLIMB = 0.01;
const LEAST_RIM = 0.002;
const LEAST_POT = 0.06;
/** From one height to the next, a wall comes or goes by no more than these shares. */
const NEARER = 0.7;
const FARTHER = 1.35;
/** Of the widest patch's radius: what is closed in by leaves is narrower than the pot. */
const LEAST_SHARE = 0.4;
const SEED_CELL = 0.04;
const MAX_SEEDS = 250;

/** Fewer would all miss the ends of a long box. */
const COMPASS = Array.from({ length: 16 }, (_, at) => {
  const angle = (at * Math.PI) / 8;
  return new Vector3(Math.cos(angle), 0, Math.sin(angle));
});
const EIGHT_WAYS = COMPASS.filter((_, at) => at % 2 === 0);
/** Directions in which a leaf or a chip may hide the wall. */
const MAX_GAPS = 2;

/** Searches pause after some rays or triangles, so that a slice of them stays short. */
type Search<Result> = Generator<void, Result>;

function* eachTriangle(nodes: readonly Mesh[], visit: (face: Triangle) => void): Search<void> {
  let count = 0;
  for (const face of sampledTriangles(nodes, 60_000)) {
    if ((count += 1) % STEP_ITEMS === 0) yield;
    visit(face);
  }
}

interface Seed {
  point: Vector3;
  area: number;
}

const middleOf = (seeds: readonly Seed[]): Vector3 => {
  const middle = new Vector3();
  let total = 0;
  for (const { point, area } of seeds) middle.lerp(point, area / (total += area));
  return middle;
};

/**
 * One point in each of the cells that hold the most level area, lowest first. Each height begins with the
 * middle of all that lies there: a crown that sinks into its pot leaves but a ring of the soil free.
 */
function* levelSeeds(nodes: readonly Mesh[]): Search<Vector3[]> {
  const cells = new Map<string, Seed>();
  const normal = new Vector3();
  yield* eachTriangle(nodes, (face) => {
    if (!(face.getNormal(normal).y >= LEVEL_NORMAL)) return;
    const point = face.getMidpoint(new Vector3());
    const key = point.clone().divideScalar(SEED_CELL).floor().toArray().join();
    const cell = cells.get(key) ?? { point, area: 0 };
    cell.area += face.getArea();
    cells.set(key, cell);
  });
  const widest = [...cells.values()].sort((a, b) => b.area - a.area).slice(0, MAX_SEEDS);
  const levels: Seed[][] = [];
  const lowest = Math.min(...widest.map(({ point }) => point.y));
  for (const seed of widest.sort((a, b) => a.point.y - b.point.y)) {
    (levels[Math.floor((seed.point.y - lowest) / SEED_CELL)] ??= []).push(seed);
  }
  return levels.flatMap((seeds) => [middleOf(seeds), ...seeds.map(({ point }) => point)]);
}

interface Patch extends PotSoil {
  /** Whether a wall rises around it. */
  hasRim: boolean;
  /** The height down to which that goes. */
  footY: number;
}

interface Wall {
  centre: Vector3;
  /** Distances from the centre, one for each of `COMPASS`. */
  ring: number[];
  radius: number;
}

/** Of a box, the corners are farther off. */
const radiusOf = (ring: readonly number[]) => [...ring].sort((a, b) => a - b)[4];

/** The ring of wall just beneath a point, if that is closed, around its own middle. */
function* wallAround(
  geometry: GeometryQueries,
  point: Vector3,
  { rounds = 15, beyond = 0 } = {},
): Search<Wall | null> {
  yield;
  const centre = point.clone();
  const ring: number[] = [];
  for (const direction of COMPASS) {
    const [from, far] = [beyond, 2 * POT_RADIUS.most].map((distance) =>
      point
        .clone()
        .setY(point.y - WALL_DEPTH)
        .addScaledVector(direction, distance),
    );
    const hit = geometry.rayDistance(from, far);
    if (hit === null) return null;
    ring.push(beyond + hit);
    // From inside a circle, the mean of the hits lies half-way to its centre.
    centre.addScaledVector(direction, (2 * (beyond + hit)) / COMPASS.length);
  }
  if (rounds > 1 && centre.distanceTo(point) > 0.003)
    return yield* wallAround(geometry, centre, { rounds: rounds - 1, beyond });
  // A stem or the tip of a crown stands in the middle.
  if (!beyond && Math.max(...ring) < POT_RADIUS.least)
    return yield* wallAround(geometry, point, { beyond: POT_RADIUS.least });
  const radius = radiusOf(ring);
  const isPot = radius >= POT_RADIUS.least && radius <= POT_RADIUS.most;
  return isPot ? { centre, ring, radius } : null;
}

/** Whether the wall goes on at a height, seen from just within: a rounded crown doesn't. */
const isRimmed = (geometry: GeometryQueries, { centre, ring }: Wall, y: number) =>
  COMPASS.filter((way, at) => {
    const [from, to] = [0.9, FARTHER].map((share) =>
      centre
        .clone()
        .addScaledVector(way, share * ring[at])
        .setY(y),
    );
    return geometry.rayDistance(from, to) !== null;
  }).length >=
  COMPASS.length - MAX_GAPS;

/**
 * The last height up to which a wall stays closed, in steps of `climb` from one where it is known; null
 * where it isn't closed even there. Rays come from outside, where few stems and leaves are.
 */
function* followWall(
  geometry: GeometryQueries,
  { centre, ring }: Pick<Wall, "centre" | "ring">,
  fromY: number,
  climb: number,
): Search<number | null> {
  let distances = ring;
  for (let step = 0; ; step += 1) {
    yield;
    const next = distances.map((distance, at) => {
      const outside = centre.clone().addScaledVector(COMPASS[at], FARTHER * distance);
      outside.y = fromY + step * climb;
      const inside = outside.clone().addScaledVector(COMPASS[at], (NEARER - FARTHER) * distance);
      const hit = geometry.rayDistance(outside, inside);
      return hit === null ? null : FARTHER * distance - hit;
    });
    if (next.filter((distance) => distance === null).length > MAX_GAPS)
      return step ? fromY + (step - 1) * climb : null;
    distances = distances.map((distance, at) => next[at] ?? distance);
  }
}

/** The highest level face between two heights, if there is one. */
function spotsUnder(
  nodes: readonly Mesh[],
  geometry: GeometryQueries,
  { x, z }: Vector3,
  [top, bottom]: readonly [number, number],
): SoilSpot[] {
  const filter = { minNormalY: LEVEL_NORMAL, maxHits: 1, withTriangleWitness: true };
  const [hit] = geometry.surfaceDown(x, z, top, bottom, filter);
  const node = nodes.find(({ uuid }) => uuid === hit?.meshKey);
  if (!node || !hit.triangleWitness) return [];
  return [{ point: new Vector3(x, hit.y, z), node, faceIndex: hit.triangleWitness.triangle }];
}

function* patchAround(
  nodes: readonly Mesh[],
  geometry: GeometryQueries,
  seed: Vector3,
): Search<Patch | null> {
  const pot = yield* wallAround(geometry, seed);
  if (!pot) return null;
  yield;
  const spotAt = (point: Vector3) =>
    spotsUnder(nodes, geometry, point, [point.y + SOIL_UNEVENNESS, point.y - SOIL_UNEVENNESS]);
  const ring = (share: number) =>
    EIGHT_WAYS.flatMap((way) =>
      spotAt(pot.centre.clone().addScaledVector(way, share * pot.radius)),
    );
  const outer = ring(0.55);
  if (outer.length < EIGHT_WAYS.length - 1) return null;
  const edge = Math.min(...[...outer, ...ring(0.8)].map(({ point }) => point.y));
  const spots = [...spotAt(pot.centre), ...ring(0.3), ...outer];
  return {
    radius: pot.radius,
    spots,
    hasRim: isRimmed(geometry, pot, edge + LEAST_RIM),
    footY: (yield* followWall(geometry, pot, edge - CLIMB, -CLIMB)) ?? edge,
  };
}

const isSamePatch = ({ spots: [{ point }], radius }: Patch, { x, y, z }: Vector3) =>
  Math.abs(y - point.y) < SOIL_UNEVENNESS && Math.hypot(x - point.x, z - point.z) < radius;

function* findPatches(nodes: readonly Mesh[], geometry: GeometryQueries): Search<Patch[]> {
  const patches: Patch[] = [];
  for (const seed of yield* levelSeeds(nodes)) {
    if (patches.some((patch) => isSamePatch(patch, seed))) continue;
    const patch = yield* patchAround(nodes, geometry, seed);
    if (patch) patches.push(patch);
  }
  return patches;
}

/** The highest patch whose pot stands on the lowest one, or is that. */
function chooseSoil(patches: readonly Patch[]): PotSoil | undefined {
  const widest = Math.max(...patches.map(({ radius }) => radius));
  const rimmed = patches.filter(({ hasRim, radius }) => hasRim && radius > LEAST_SHARE * widest);
  if (!rimmed.length) return patches[0];
  const heightOf = ({ spots }: Patch) => spots[0].point.y;
  return rimmed.reduce((best, next) =>
    heightOf(next) > heightOf(best) && next.footY <= heightOf(best) + SOIL_UNEVENNESS ? next : best,
  );
}

/** A pot that shows no soil is watered into the middle of its mouth, above the middle of its foot. */
function* findMouth(nodes: readonly Mesh[], geometry: GeometryQueries): Search<PotSoil | null> {
  const points: Vector3[] = [];
  yield* eachTriangle(nodes, (face) => points.push(face.getMidpoint(new Vector3())));
  const bottom = points.reduce((lowest, { y }) => Math.min(lowest, y), Infinity);
  const foot = new Box3().setFromPoints(points.filter(({ y }) => y < bottom + WALL_DEPTH));
  const centre = foot.getCenter(new Vector3()).setY(bottom + CLIMB);
  const ring = COMPASS.map((way) => {
    const outside = centre.clone().addScaledVector(way, POT_RADIUS.most);
    return POT_RADIUS.most - (geometry.rayDistance(outside, centre) ?? POT_RADIUS.most);
  });
  const radius = radiusOf(ring);
  const rim = yield* followWall(geometry, { centre, ring }, centre.y, CLIMB);
  if (rim === null || rim < bottom + LEAST_POT || radius < POT_RADIUS.least) return null;
  const point = centre.clone().setY(rim);
  const [floor] = spotsUnder(nodes, geometry, point, [rim, bottom - CLIMB]);
  const { node = nodes[0], faceIndex = 0 } = floor ?? {};
  return { radius, spots: [{ point, node, faceIndex }] };
}

const measured = new WeakMap<GeometryQueries, { revision: number; soil: PotSoil | null }>();

function* searchSoil(nodes: readonly Mesh[], geometry: GeometryQueries): Search<PotSoil | null> {
  const revision = geometry.getRevision();
  const kept = measured.get(geometry);
  if (kept?.revision === revision) return kept.soil;
  const soil =
    chooseSoil(yield* findPatches(nodes, geometry)) ?? (yield* findMouth(nodes, geometry));
  measured.set(geometry, { revision, soil });
  return soil;
}

/** The answer is shared until the plant moves or changes: don't alter it. */
export function findPotSoil(nodes: readonly Mesh[]): PotSoil | null {
  const geometry = pieceGeometry(nodes);
  return geometry.batch(() => finish(searchSoil(nodes, geometry)));
}

/** Measures the soil in short slices, so that whoever asks for it next needn't wait. */
export async function preparePotSoil(
  nodes: readonly Mesh[],
  signal: AbortSignal,
  yieldControl: Yield,
): Promise<void> {
  const geometry = pieceGeometry(nodes);
  const pace = { signal, yieldControl };
  await geometry.prepare(pace);
  const check = () => signal.throwIfAborted();
  await runQueriesInSlices(searchSoil(nodes, geometry), geometry, check, pace);
}
