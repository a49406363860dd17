/** Finds the upward planes of one thing with a grid of probes from above, a probe at a step. */

import { Box3, Vector3 } from "three";
import { NEIGHBOURS } from "../../../neighbours.ts";
import type { Triple } from "../../../numbers.ts";
import { groundDistance, type PetPoint } from "../ground/ground-step.ts";
import { WINDOW_WORD } from "./activity-words.ts";
import { type PetGeometry, SUPPORT_NORMAL_Y } from "./pet-geometry.ts";
import {
  classifySceneActivityObject,
  isOnlyVertical,
  type SceneActivityPolicy,
} from "./scene-activity-policy.ts";
import { boundsOf, type SceneActivityObject } from "./scene-objects.ts";

export interface PlaneSample extends PetPoint {
  normalY: number;
  meshKey: string;
}

interface Cell extends PlaneSample {
  ix: number;
  iz: number;
}

export interface SceneActivityPlane
  extends Pick<SceneActivityObject, "geometryObjectId" | "meshKeys" | "policy"> {
  id: string;
  objectId: string;
  geometryRevision: number;
  source: "original-triangles";
  height: number;
  /** That of its steepest cell. */
  normalY: number;
  /** Square metres. */
  areaEstimate: number;
  sampleSpacing: number;
  bounds: { min: Triple; max: Triple };
  cells: Cell[];
  /** Where a pet might stand, in the order in which to try. */
  samples: PlaneSample[];
}

/** One scan of a room, and where it puts what it finds. */
export interface RoomScan {
  geometry: PetGeometry;
  revision: number;
  architectureArea: number;
  planes: SceneActivityPlane[];
}

/** Stops before each step; before the first of a thing it names the meshes that it will query. */
export type ScanSteps<Result = void> = Generator<readonly string[] | undefined, Result, void>;

const MIN_WIDTH = 0.075;
const MIN_CELL = 0.14;
const MAX_COLUMNS = 1200;
/** Hits of one column that are this close are one surface. */
const SAME_LEVEL = 0.025;
/** The highest step between two cells of one plane. */
const MAX_RISE = 0.1;
const FLOOD_CELLS_PER_STEP = 16;
/** Places in a thing's box, as shares of its width and depth, that are tried before its cells. */
const FRACTIONS = [
  [0.25, 0.5],
  [0.75, 0.5],
  [0.5, 0.25],
  [0.5, 0.75],
  [0.5, 0.5],
  [0.3, 0.3],
  [0.3, 0.7],
  [0.7, 0.3],
  [0.7, 0.7],
];

function layGrid({ geometry }: RoomScan, object: SceneActivityObject, box: Box3) {
  const extent = box.getSize(new Vector3());
  const step = Math.max(MIN_CELL, Math.sqrt((extent.x * extent.z) / MAX_COLUMNS));
  const [nx, nz] = [extent.x, extent.z].map((span) => Math.max(1, Math.ceil(span / step)));
  const [width, depth] = [extent.x / nx, extent.z / nz];
  const { geometryObjectId: objectId, meshKeys } = object;
  const only = objectId === null ? { meshKey: meshKeys[0] } : { objectId };
  return {
    box,
    nx,
    nz,
    cellArea: width * depth,
    spacing: Math.max(width, depth),
    /** The thing's surfaces under a place of its box, which is given in shares. */
    probe(u: number, v: number, maxY: number, minY: number, maxHits: number): PlaneSample[] {
      const [x, z] = [box.min.x + u * extent.x, box.min.z + v * extent.z];
      return geometry
        .surfaceDown(x, z, maxY, minY, { ...only, maxHits, minNormalY: SUPPORT_NORMAL_Y })
        .map(({ y, normalY, meshKey }) => ({ x, y, z, normalY, meshKey }));
    },
  };
}

type Grid = ReturnType<typeof layGrid>;

/** The cells of each column; that of (ix, iz) has the index ix · nz + iz. */
function* probeColumns({ box, nx, nz, probe }: Grid, meshKeys: string[]): ScanSteps<Cell[][]> {
  const columns: Cell[][] = [];
  const [top, bottom] = [box.max.y + SAME_LEVEL, box.min.y - SAME_LEVEL];
  for (let ix = 0; ix < nx; ix += 1) {
    for (let iz = 0; iz < nz; iz += 1) {
      yield columns.length ? undefined : meshKeys;
      const cells: Cell[] = [];
      for (const hit of probe((ix + 0.5) / nx, (iz + 0.5) / nz, top, bottom, 24)) {
        if (cells.every(({ y }) => Math.abs(y - hit.y) > SAME_LEVEL))
          cells.push({ ...hit, ix, iz });
      }
      columns.push(cells);
    }
  }
  return columns;
}

function* connectCells({ nz }: Grid, columns: Cell[][]): ScanSteps<Cell[][]> {
  const free = new Set(columns.flat());
  const beside = ({ ix, iz }: Cell) =>
    NEIGHBOURS.flatMap(([dx, dz]) =>
      iz + dz >= 0 && iz + dz < nz ? (columns[(ix + dx) * nz + iz + dz] ?? []) : [],
    );
  const parts: Cell[][] = [];
  for (const seed of free) {
    free.delete(seed);
    const part = [seed];
    for (const [taken, cell] of part.entries()) {
      if (taken % FLOOD_CELLS_PER_STEP === 0) yield;
      for (const next of beside(cell)) {
        if (Math.abs(next.y - cell.y) <= MAX_RISE && free.delete(next)) part.push(next);
      }
    }
    parts.push(part);
  }
  return parts;
}

function* findSamples(grid: Grid, cells: Cell[], bounds: Box3): ScanSteps<PlaneSample[]> {
  const centre = bounds.getCenter(new Vector3());
  const samples: PlaneSample[] = cells
    .map(({ x, y, z, normalY, meshKey }) => ({ x, y, z, normalY, meshKey }))
    .sort((a, b) => groundDistance(a, centre) - groundDistance(b, centre));
  const belongs = (hit: PlaneSample) =>
    cells.some(
      (cell) =>
        Math.abs(cell.y - hit.y) <= MAX_RISE && groundDistance(cell, hit) <= 1.6 * grid.spacing,
    );
  for (const [u, v] of FRACTIONS) {
    yield;
    const hit = grid.probe(u, v, bounds.max.y + MAX_RISE, bounds.min.y - MAX_RISE, 8).find(belongs);
    if (hit) samples.unshift(hit);
  }
  return samples;
}

type Measured = Omit<SceneActivityPlane, "policy">;

function isBroadFloor(
  { architectureArea }: RoomScan,
  object: SceneActivityObject,
  plane: Measured,
) {
  const { role, classification } = object.policy;
  const carries = (key: string) =>
    object.meshes.some(
      ({ meshKey, kind, standable }) => meshKey === key && kind === "architecture" && standable,
    );
  return (
    role === "generic" &&
    classification === "candidate" &&
    plane.normalY >= 0.98 &&
    plane.bounds.max[1] - plane.bounds.min[1] <= 0.06 &&
    architectureArea > 0 &&
    plane.areaEstimate >= Math.max(4, 0.4 * architectureArea) &&
    plane.cells.every(({ meshKey }) => carries(meshKey))
  );
}

/** A window's level part is a sill, and a nameless slab that spans the room is its floor. */
function policyOf(
  scan: RoomScan,
  object: SceneActivityObject,
  plane: Measured,
): SceneActivityPolicy {
  const { description } = object;
  const { metadata, category, name } = description;
  const isWindow = metadata?.opening_kind === "window" || WINDOW_WORD.test(category || name || "");
  const isSill = isOnlyVertical(object.policy) && isWindow;
  if (!isSill && !isBroadFloor(scan, object, plane)) return object.policy;
  const revision = String(scan.revision);
  const provenance = { source: "runtime-geometry", verified: true, reference: plane.id, revision };
  return classifySceneActivityObject({
    ...description,
    metadata: { ...metadata, runtime_surface: isSill ? "solid_sill" : "floor", provenance },
  });
}

function* addPlane(
  scan: RoomScan,
  object: SceneActivityObject,
  grid: Grid,
  cells: Cell[],
): ScanSteps {
  const bounds = new Box3().setFromPoints(cells.map(({ x, y, z }) => new Vector3(x, y, z)));
  const plane: Measured = {
    id: `${object.id}:plane-${object.planes.length}`,
    objectId: object.id,
    geometryObjectId: object.geometryObjectId,
    meshKeys: object.meshKeys,
    geometryRevision: scan.revision,
    source: "original-triangles",
    height: (bounds.min.y + bounds.max.y) / 2,
    normalY: Math.min(...cells.map(({ normalY }) => normalY)),
    areaEstimate: cells.length * grid.cellArea,
    sampleSpacing: grid.spacing,
    bounds: { min: bounds.min.toArray(), max: bounds.max.toArray() },
    cells,
    samples: yield* findSamples(grid, cells, bounds),
  };
  scan.planes.push({ ...plane, policy: policyOf(scan, object, plane) });
  object.planes.push(plane.id);
}

export function* scanObject(scan: RoomScan, object: SceneActivityObject): ScanSteps {
  const { policy } = object;
  const end = (status: SceneActivityObject["status"], reason?: string) =>
    void Object.assign(object, { status, reason });
  if (policy.classification === "excluded" && !isOnlyVertical(policy))
    return end("excluded", policy.reasons.join(","));
  object.status = "scanning";
  const box = boundsOf(object.meshes);
  const extent = box.getSize(new Vector3());
  if (Math.min(extent.x, extent.z) < MIN_WIDTH) return end("scanned", "no-footprint-width");
  const grid = layGrid(scan, object, box);
  const columns = yield* probeColumns(grid, object.meshKeys);
  for (const cells of yield* connectCells(grid, columns))
    yield* addPlane(scan, object, grid, cells);
  end("scanned", object.planes.length ? undefined : "no-upward-original-triangles");
}
