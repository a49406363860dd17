import { Box3, type Mesh, type Object3D, type Vector3 } from "three";
import { isAbortError } from "../../lib/abort.ts";
import {
  architectureMeshes,
  findArchitectureFloor,
  runQueriesInSlices,
  type SurfaceSupport,
  supportedSpawnSteps,
} from "../geometry/presence-geometry-runtime.ts";
import { createRoomSupport } from "./geometry-objects.ts";
import { placementCandidates } from "./placement/placement-candidates.ts";
import {
  beginPositionSearch,
  type PositionOptions,
  type PositionSearch,
} from "./placement/position-search.ts";
import { searchByRays } from "./placement/ray-search.ts";
import { type SupportedFloor, searchOnSupport } from "./placement/supported-search.ts";

export type { PositionOptions };

interface Building {
  architecture: Mesh[];
  support: SurfaceSupport;
}

/** Nothing for a room without labelled architecture, or beyond the triangle budgets. */
export function labelledBuilding(root: Object3D, bounds: Box3): Building | undefined {
  try {
    const architecture = architectureMeshes(root);
    if (!architecture.length) return undefined;
    return { architecture, support: createRoomSupport(root, architecture, bounds) };
  } catch {
    return undefined;
  }
}

/** A tree's trunk or a deep foundation can hide the floor from its finder; a place to stand tells it. */
async function floorFromSpawn(
  { pace, pacing, indexing, check }: PositionSearch,
  { architecture, support }: Building,
): Promise<SupportedFloor | null> {
  const box = architecture.reduce((all, mesh) => all.expandByObject(mesh), new Box3());
  const { min, max } = box;
  const corners = [
    [min.x, min.z],
    [max.x, min.z],
    [max.x, max.z],
    [min.x, max.z],
  ] as const;
  const contains = (x: number, z: number, radius: number) =>
    Math.min(x - min.x, max.x - x, z - min.z, max.z - z) >= radius;
  const geometry = support.seatGeometry;
  await geometry.prepare({ ...indexing, current: pace.current, yieldControl: pace.paint });
  try {
    const steps = supportedSpawnSteps(corners, contains, support);
    const { y } = await runQueriesInSlices(steps, geometry, check, pacing);
    return { support, y, box };
  } catch (error) {
    check();
    if (isAbortError(error)) throw error;
    return null;
  }
}

export async function establishFloor(search: PositionSearch, building: Building) {
  try {
    const { y, box } = findArchitectureFloor(search.root, building.architecture);
    return { support: building.support, y, box };
  } catch {
    return floorFromSpawn(search, building);
  }
}

/**
 * One point of clear floor where a body stands and can walk away, or null. The search gives way to the
 * page as it goes, and ends with an `AbortError` when its owner is gone.
 */
export async function findPresencePosition(
  root: Object3D,
  bounds: Box3,
  camera: { position: Vector3 },
  options: PositionOptions = {},
): Promise<Vector3 | null> {
  options.signal?.throwIfAborted();
  const search = beginPositionSearch(root, bounds, options);
  const candidates = (floor?: SupportedFloor) =>
    placementCandidates(bounds, floor, camera.position, options);
  const building = labelledBuilding(root, bounds);
  if (!building) return searchByRays(search, candidates());
  const floor = await establishFloor(search, building);
  return floor && searchOnSupport(search, floor, candidates(floor));
}
