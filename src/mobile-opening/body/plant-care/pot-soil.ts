/**
 * Finds the soil of a potted plant, which is mostly one mesh that says nothing of itself. Soil is a
 * level patch with the pot's wall all around just beneath it; a leaf has air there.
 */
import { type Mesh, Vector3 } from "three";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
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

const LEVEL_NORMAL = 0.85;
/** Metres, as all below. */
export const SOIL_UNEVENNESS = 0.03;
const WALL_DEPTH = 0.03;
const POT_RADIUS = { least: 0.025, most: 0.5 };
const SEED_CELL = 0.04;
const MAX_SEEDS = 600;

const COMPASS = Array.from({ length: 8 }, (_, at) => {
  const angle = (at * Math.PI) / 4;
  return new Vector3(Math.cos(angle), 0, Math.sin(angle));
});

/** One point in each of the cells that hold the most level area, highest first. */
function levelSeeds(nodes: readonly Mesh[]): Vector3[] {
  const cells = new Map<string, { point: Vector3; area: number }>();
  const normal = new Vector3();
  for (const triangle of sampledTriangles(nodes, 60_000)) {
    if (!(triangle.getNormal(normal).y >= LEVEL_NORMAL)) continue;
    const point = triangle.getMidpoint(new Vector3());
    const key = point.clone().divideScalar(SEED_CELL).floor().toArray().join();
    const cell = cells.get(key) ?? { point, area: 0 };
    cell.area += triangle.getArea();
    cells.set(key, cell);
  }
  const widest = [...cells.values()].sort((a, b) => b.area - a.area).slice(0, MAX_SEEDS);
  return widest.map(({ point }) => point).sort((a, b) => b.y - a.y);
}

/** The ring of wall just beneath a point, if that is closed. */
function wallAround(geometry: GeometryQueries, point: Vector3) {
  const origin = point.clone().setY(point.y - WALL_DEPTH);
  const centre = point.clone();
  const distances: number[] = [];
  for (const direction of COMPASS) {
    const far = origin.clone().addScaledVector(direction, 2 * POT_RADIUS.most);
    const distance = geometry.rayDistance(origin, far);
    if (distance === null) return null;
    distances.push(distance);
    // From inside a circle, the mean of the hits lies half-way to its centre.
    centre.addScaledVector(direction, (2 * distance) / COMPASS.length);
  }
  return { centre, radius: distances.sort((a, b) => a - b)[COMPASS.length / 2] };
}

function soilAround(nodes: readonly Mesh[], geometry: GeometryQueries, seed: Vector3) {
  const first = wallAround(geometry, seed);
  const pot = first && wallAround(geometry, first.centre);
  if (!pot || pot.radius < POT_RADIUS.least || pot.radius > POT_RADIUS.most) return null;

  const spotAt = ({ x, y, z }: Vector3): SoilSpot[] => {
    const filter = { minNormalY: LEVEL_NORMAL, maxHits: 1, withTriangleWitness: true };
    const [hit] = geometry.surfaceDown(x, z, y + SOIL_UNEVENNESS, y - SOIL_UNEVENNESS, filter);
    const node = nodes.find(({ uuid }) => uuid === hit?.meshKey);
    if (!node || !hit.triangleWitness) return [];
    return [{ point: new Vector3(x, hit.y, z), node, faceIndex: hit.triangleWitness.triangle }];
  };
  const ring = (share: number) =>
    COMPASS.flatMap((way) => spotAt(pot.centre.clone().addScaledVector(way, share * pot.radius)));
  const outer = ring(0.55);
  if (outer.length < COMPASS.length - 1) return null;
  return { radius: pot.radius, spots: [...spotAt(pot.centre), ...ring(0.3), ...outer] };
}

const measured = new WeakMap<GeometryQueries, { revision: number; soil: PotSoil | null }>();

/** The highest pot's soil. The answer is shared until the plant moves or changes: don't alter it. */
export function findPotSoil(nodes: readonly Mesh[]): PotSoil | null {
  const geometry = pieceGeometry(nodes);
  const revision = geometry.getRevision();
  const kept = measured.get(geometry);
  if (kept?.revision === revision) return kept.soil;
  const soil = geometry.batch(() => {
    for (const seed of levelSeeds(nodes)) {
      const found = soilAround(nodes, geometry, seed);
      if (found) return found;
    }
    return null;
  });
  measured.set(geometry, { revision, soil });
  return soil;
}
