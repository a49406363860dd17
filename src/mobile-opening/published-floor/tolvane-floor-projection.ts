import { type Box3, type Mesh, Vector3 } from "three";
import { finish, isOverPlan, type Plan } from "../geometry/presence-geometry-runtime.ts";
import { isFinitePoint, MAX_STEP, STANDING_LIFT } from "../room-model/floor-graph-port.ts";
import { type Faces, findLevelFaces } from "./coarse/band-triangles.ts";
import { FLOOR_TOLERANCE } from "./coarse/floor-levels.ts";

/** Answers the root point at the same x and z, or null where there is no floor. */
export type ProjectToFloor = (point: Vector3) => Vector3 | null;

export interface FloorProjection {
  project: ProjectToFloor;
  /** All level faces of the building within a step of the room's floor. */
  faces: Faces;
  readonly diagnostics: { triangles: number };
}

const BUCKETS_A_SIDE = 32;
/** Gaps between boards and slabs up to this width are stepped over; metres. */
const WIDEST_SEAM = 0.12;
const SEAM_PROBE = 0.01;

/** The level faces within a step of the floor, sorted into buckets by where they lie on the plan. */
function* createFloorFaces(architecture: readonly Mesh[], { min, max }: Box3, floorY: number) {
  const buckets = Array.from({ length: BUCKETS_A_SIDE ** 2 }, (): number[] => []);
  const slot = (value: number, low: number, high: number) =>
    Math.max(
      0,
      Math.min(BUCKETS_A_SIDE - 1, Math.floor(((value - low) / (high - low)) * BUCKETS_A_SIDE)),
    );
  const column = (x: number) => slot(x, min.x, max.x);
  const row = (z: number) => slot(z, min.z, max.z);
  const faces = yield* findLevelFaces(architecture, floorY - MAX_STEP, floorY + MAX_STEP);
  let hasLower = false;

  for (let face = 0; face < faces.length; face += 9) {
    const [ax, ay, az, bx, , bz, cx, , cz] = faces.subarray(face, face + 9);
    hasLower ||= ay < floorY - FLOOR_TOLERANCE;
    const lastColumn = column(Math.max(ax, bx, cx));
    const lastRow = row(Math.max(az, bz, cz));
    for (let down = row(Math.min(az, bz, cz)); down <= lastRow; down += 1) {
      for (let across = column(Math.min(ax, bx, cx)); across <= lastColumn; across += 1) {
        buckets[down * BUCKETS_A_SIDE + across].push(face);
      }
    }
    yield;
  }

  /** Of the highest face, if it isn't deeper than this below the room's floor. */
  function heightAt(x: number, z: number, depth: number): number | undefined {
    let highest: number | undefined;
    for (const face of buckets[row(z) * BUCKETS_A_SIDE + column(x)] ?? []) {
      const y = heightOn(faces, face, x, z);
      if (y >= floorY - depth && y <= floorY + MAX_STEP) highest = Math.max(highest ?? y, y);
    }
    return highest;
  }

  return { faces, hasLower, heightAt };
}

/** NaN beside the face. */
function heightOn(faces: Faces, face: number, x: number, z: number): number {
  const [ax, ay, az] = [faces[face], faces[face + 1], faces[face + 2]];
  const [bx, by, bz] = [faces[face + 3] - ax, faces[face + 4] - ay, faces[face + 5] - az];
  const [cx, cy, cz] = [faces[face + 6] - ax, faces[face + 7] - ay, faces[face + 8] - az];
  const area = bx * cz - bz * cx;
  const u = ((x - ax) * cz - (z - az) * cx) / area;
  const v = (bx * (z - az) - bz * (x - ax)) / area;
  const isOver = Math.min(u, v, 1 - u - v) >= -1e-9;
  return isOver ? ay + u * by + v * cy : Number.NaN;
}

/** Finds the building's own floor under a point. Rugs are furniture, and don't raise it. */
export function* floorProjectionSteps(
  architecture: readonly Mesh[],
  bounds: Plan,
  floorY: number,
  isCurrent: () => boolean,
): Generator<void, FloorProjection> {
  const { faces, hasLower, heightAt } = yield* createFloorFaces(architecture, bounds, floorY);

  function bank({ x, z }: Vector3, dx: number, dz: number, reach: number, depth: number) {
    for (let gap = SEAM_PROBE; gap <= reach; gap += SEAM_PROBE) {
      const y = heightAt(x + dx * gap, z + dz * gap, depth);
      if (y !== undefined) return { y, gap };
    }
    return undefined;
  }

  function heightOverSeam(point: Vector3, dx: number, dz: number, depth: number) {
    const near = bank(point, dx, dz, WIDEST_SEAM, depth);
    const far = near && bank(point, -dx, -dz, WIDEST_SEAM - near.gap, depth);
    return far && Math.max(near.y, far.y);
  }

  /** On the highest floor that isn't deeper than this below the room's own. */
  const floorOrSeam = (point: Vector3, depth: number) =>
    heightAt(point.x, point.z, depth) ??
    heightOverSeam(point, 1, 0, depth) ??
    heightOverSeam(point, 0, 1, depth) ??
    // Where four tiles meet, both ways run along a seam.
    heightOverSeam(point, 0.8, 0.6, depth);

  return {
    project(point) {
      if (!isFinitePoint(point) || !isOverPlan(bounds, point) || !isCurrent()) return null;
      // What shows through a seam is no floor.
      const y =
        floorOrSeam(point, FLOOR_TOLERANCE) ??
        (hasLower ? floorOrSeam(point, MAX_STEP) : undefined);
      return y === undefined ? null : new Vector3(point.x, y + STANDING_LIFT, point.z);
    },
    faces,
    diagnostics: { triangles: faces.length / 9 },
  };
}

/** The same at once. */
export const createTolvaneFloorProjection = (...given: Parameters<typeof floorProjectionSteps>) =>
  finish(floorProjectionSteps(...given));
