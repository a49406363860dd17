import type { Box3 } from "three";
import { NEIGHBOURS } from "../../lib/neighbours.ts";
import { createGeometryQueries, type GeometryQueries } from "./geometry-queries.ts";
import type { GeometryObject } from "./mesh-registry.ts";
import type { SurfaceHit } from "./surface-scans.ts";

// biome-ignore lint/suspicious/noApproximativeNumericConstant: the room's other makers round it too.
const DIAGONAL = 0.707;
/** Eight directions around a standing body, on the floor. */
export const AROUND = [
  ...NEIGHBOURS,
  [DIAGONAL, DIAGONAL],
  [DIAGONAL, -DIAGONAL],
  [-DIAGONAL, DIAGONAL],
  [-DIAGONAL, -DIAGONAL],
] as const;
/** Where a standing body touches the ground, in lengths of its radius. */
const FOOTPRINT = [[0, 0], ...AROUND] as const;
const BODY_RADIUS = 0.23;
/** The highest step above the floor that walking accepts. */
export const MAX_STEP = 0.28;
/** How uneven the ground under a footprint may be. */
const FLATNESS = 0.045;

export interface SurfaceSupportOptions {
  /** How deep a standing body's sides may be grazed: 0.01 to 0.04 m, 0.01 by default. */
  maxSideContactDepth?: number;
}

export interface SurfaceSupport {
  /** Level, standable ground under the whole footprint, at most `maxStep` above `referenceY`. */
  findSupport(
    x: number,
    z: number,
    referenceY: number,
    maxStep?: number,
    radius?: number,
  ): SurfaceHit | null;
  /** The highest surface of any kind under the footprint, at most `step` above `y`. */
  findMotionSupport(
    x: number,
    z: number,
    y: number,
    step?: number,
    radius?: number,
  ): SurfaceHit | null;
  /** The same without furniture above `maxFurnitureY`; a walker doesn't climb onto chairs. */
  findWalkSupport(
    x: number,
    z: number,
    y: number,
    step?: number,
    radius?: number,
    maxFurnitureY?: number,
  ): SurfaceHit | null;
  /** The floor near `floorY`, raised to whatever low thing the body would stand on there. */
  findStepSupport(
    x: number,
    z: number,
    floorY: number,
    maxStep?: number,
    radius?: number,
  ): SurfaceHit | null;
  /** Runs some queries on one state of the room; equal ones are answered once. */
  batchQueries<Result>(query: () => Result): Result;
  isBodyClear(x: number, z: number, y: number): boolean;
  /** Grows with every mesh that moved or changed. */
  getSupportRevision(): number;
  /** How far the way from one point to another is free, or null if all of it is. */
  cameraDistance: GeometryQueries["rayDistance"];
  seatGeometry: GeometryQueries;
  readonly maxStandingY: number;
  readonly triangles: number;
  readonly indexedMeshes: number;
}

/** Remembers answers while a batch runs. */
function createMemo<Answer>() {
  const answers = new Map<string, Answer>();
  return {
    clear: () => answers.clear(),
    recall(key: string, ask: () => Answer): Answer {
      if (answers.has(key)) return answers.get(key)!;
      const answer = ask();
      answers.set(key, answer);
      return answer;
    },
  };
}

/** A height below all that there is. */
export const scanFloor = (geometry: GeometryQueries, bounds: Box3) =>
  Math.min(bounds.min.y, geometry.verticalRange().min) - 0.1;

const isStep = (step: number, radius: number) =>
  step >= 0 && step <= 10 && radius >= 0 && radius <= 1;

/** The highest ground under a footprint that is level around `y`, or null. */
function levelHeight(geometry: GeometryQueries, x: number, z: number, y: number, radius: number) {
  let [low, high] = [y, y];
  for (const [dx, dz] of AROUND) {
    const [hit] = geometry.down(x + dx * radius, z + dz * radius, y + FLATNESS, y - FLATNESS);
    if (!hit) return null;
    low = Math.min(low, hit.y);
    high = Math.max(high, hit.y);
  }
  return high - low <= FLATNESS ? high : null;
}

/** A support's `findSupport`, for those who have only its queries. */
export const findLevelSupport = (
  geometry: GeometryQueries,
  bounds: Box3,
  x: number,
  z: number,
  referenceY: number,
  maxStep = 0.3,
  radius = BODY_RADIUS,
): SurfaceHit | null =>
  geometry.batch(() => {
    if (![x, z, referenceY].every(Number.isFinite) || !isStep(maxStep, radius)) return null;
    const upper = referenceY + maxStep + 0.002;
    // A lower storey may be level where a higher one isn't.
    for (const hit of geometry.down(x, z, upper, scanFloor(geometry, bounds))) {
      const y = levelHeight(geometry, x, z, hit.y, radius);
      if (y !== null && y <= upper + 0.0001) return { ...hit, y };
    }
    return null;
  });

/** For triangles of a room's smaller meshes: a way across it takes thousands of looks down. */
const LAID_OUT_BYTES = 512 * 1024;

/** Tells where bodies can stand and walk among some objects within `bounds`. */
export function createSurfaceSupport(
  objects: readonly GeometryObject[],
  bounds: Box3,
  { maxSideContactDepth = 0.01 }: SurfaceSupportOptions = {},
): SurfaceSupport {
  if (!(maxSideContactDepth >= 0.01 && maxSideContactDepth <= 0.04)) {
    throw new RangeError("Invalid body side-contact budget");
  }
  const geometry = createGeometryQueries(objects, { maxCachedTriangleBytes: LAID_OUT_BYTES });
  const supports = createMemo<SurfaceHit | null>();
  const bodies = createMemo<boolean>();
  const { triangles } = geometry;
  let depth = 0;

  const findSupport: SurfaceSupport["findSupport"] = (...question) =>
    findLevelSupport(geometry, bounds, ...question);

  const findRiddenSurface = (
    x: number,
    z: number,
    referenceY: number,
    maxStep: number,
    radius: number,
    maxFurnitureY?: number,
  ): SurfaceHit | null =>
    geometry.batch(() => {
      if (![x, z, referenceY].every(Number.isFinite) || !isStep(maxStep, radius)) return null;
      const [upper, lower] = [referenceY + maxStep + 0.002, scanFloor(geometry, bounds)];
      let highest: SurfaceHit | null = null;
      for (const [dx, dz] of radius ? FOOTPRINT : FOOTPRINT.slice(0, 1)) {
        const [px, pz] = [x + dx * radius, z + dz * radius];
        const [hit] = geometry.down(px, pz, upper, lower, true, 0.55, true, maxFurnitureY);
        if (hit && (!highest || hit.y > highest.y)) highest = hit;
      }
      return highest;
    });

  function isBodyClear(x: number, z: number, y: number): boolean {
    const ask = () => geometry.bodyClear(x, z, y, maxSideContactDepth);
    return depth ? bodies.recall(`${x},${z},${y}`, ask) : ask();
  }

  return {
    findSupport,
    findMotionSupport(x, z, y, step = 0.3, radius = BODY_RADIUS) {
      const ask = () => findRiddenSurface(x, z, y, step, radius);
      return depth ? supports.recall(`${x},${z},${y},${step},${radius}`, ask) : ask();
    },
    findWalkSupport(x, z, y, step = 0.3, radius = BODY_RADIUS, maxFurnitureY = y + 0.06) {
      if (!Number.isFinite(maxFurnitureY)) return null;
      const ask = () => findRiddenSurface(x, z, y, step, radius, maxFurnitureY);
      const key = `walk,${x},${z},${y},${step},${radius},${maxFurnitureY}`;
      return depth ? supports.recall(key, ask) : ask();
    },
    findStepSupport: (x, z, floorY, maxStep = MAX_STEP, radius = BODY_RADIUS) =>
      geometry.batch(() => {
        if (!(maxStep >= 0 && maxStep <= 0.3)) return null;
        const floor = findSupport(x, z, floorY + 0.06, 0, radius);
        if (!floor || Math.abs(floor.y - floorY) > 0.08) return null;
        let { y } = floor;
        for (const [dx, dz] of FOOTPRINT) {
          const [px, pz] = [x + dx * radius, z + dz * radius];
          const [top, bottom] = [floor.y + maxStep + 0.001, floor.y - 0.02];
          const [hit] = geometry.down(px, pz, top, bottom, true, 0.2, true);
          if (hit) y = Math.max(y, hit.y);
        }
        return y <= floor.y + maxStep + 0.0001 && isBodyClear(x, z, y) ? { ...floor, y } : null;
      }),
    batchQueries(query) {
      depth += 1;
      try {
        return geometry.batch(query);
      } finally {
        depth -= 1;
        if (depth === 0) {
          supports.clear();
          bodies.clear();
        }
      }
    },
    isBodyClear,
    getSupportRevision: geometry.getRevision,
    cameraDistance: geometry.rayDistance,
    seatGeometry: geometry,
    get maxStandingY() {
      return Math.max(bounds.max.y, geometry.verticalRange().max);
    },
    triangles,
    get indexedMeshes() {
      return geometry.indexedMeshes;
    },
  };
}
