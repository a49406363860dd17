import { type Box3, type Mesh, Triangle, Vector3 } from "three";
import { isFinitePoint, MAX_STEP, STANDING_LIFT } from "../room-model/floor-graph-port.ts";
import { visitBand } from "./coarse/band-triangles.ts";
import { FLOOR_TOLERANCE, withoutGarden } from "./coarse/floor-levels.ts";
import { isOverPlan } from "./coarse/wall-tests.ts";

/** Answers the root point at the same x and z, or null where there is no floor. */
export type ProjectToFloor = (point: Vector3) => Vector3 | null;

export interface FloorProjection {
  project: ProjectToFloor;
  /** All level faces of the building within a step of the room's floor. */
  faces: readonly Triangle[];
  readonly diagnostics: { triangles: number };
}

const MIN_NORMAL_Y = 0.95;
const BUCKETS_A_SIDE = 32;
/** Gaps between boards and slabs up to this width are stepped over; metres. */
const WIDEST_SEAM = 0.12;
const SEAM_PROBE = 0.01;

function findLevelFaces(architecture: readonly Mesh[], floorY: number): readonly Triangle[] {
  const faces: Triangle[] = [];
  const scratch = new Triangle();
  const normal = new Vector3();
  for (const mesh of architecture) {
    visitBand(mesh, floorY - MAX_STEP, floorY + MAX_STEP, (points, a, b, c) => {
      scratch.a.fromArray(points, a);
      scratch.b.fromArray(points, b);
      scratch.c.fromArray(points, c);
      if (scratch.getNormal(normal).y >= MIN_NORMAL_Y) faces.push(scratch.clone());
    });
  }
  return withoutGarden(faces, floorY);
}

/** The level faces within a step of the floor, sorted into buckets by where they lie on the plan. */
function createFloorFaces(architecture: readonly Mesh[], { min, max }: Box3, floorY: number) {
  const buckets = Array.from({ length: BUCKETS_A_SIDE ** 2 }, (): Triangle[] => []);
  const slot = (value: number, low: number, high: number) =>
    Math.max(
      0,
      Math.min(BUCKETS_A_SIDE - 1, Math.floor(((value - low) / (high - low)) * BUCKETS_A_SIDE)),
    );
  const column = (x: number) => slot(x, min.x, max.x);
  const row = (z: number) => slot(z, min.z, max.z);
  const faces = findLevelFaces(architecture, floorY);

  for (const face of faces) {
    const columns = [face.a, face.b, face.c].map(({ x }) => column(x));
    const rows = [face.a, face.b, face.c].map(({ z }) => row(z));
    for (let down = Math.min(...rows); down <= Math.max(...rows); down += 1) {
      for (let across = Math.min(...columns); across <= Math.max(...columns); across += 1) {
        buckets[down * BUCKETS_A_SIDE + across].push(face);
      }
    }
  }

  /** Of the highest face, if it isn't deeper than this below the room's floor. */
  function heightAt(x: number, z: number, depth: number): number | undefined {
    let highest: number | undefined;
    for (const face of buckets[row(z) * BUCKETS_A_SIDE + column(x)] ?? []) {
      const y = heightOn(face, x, z);
      if (y >= floorY - depth && y <= floorY + MAX_STEP) highest = Math.max(highest ?? y, y);
    }
    return highest;
  }

  return { faces, heightAt };
}

/** NaN beside the face. */
function heightOn({ a, b, c }: Triangle, x: number, z: number): number {
  const area = (b.x - a.x) * (c.z - a.z) - (c.x - a.x) * (b.z - a.z);
  const u = ((x - a.x) * (c.z - a.z) - (c.x - a.x) * (z - a.z)) / area;
  const v = ((b.x - a.x) * (z - a.z) - (x - a.x) * (b.z - a.z)) / area;
  const isOver = Math.min(u, v, 1 - u - v) >= -1e-9;
  return isOver ? a.y + u * (b.y - a.y) + v * (c.y - a.y) : Number.NaN;
}

/** Finds the building's own floor under a point. Rugs are furniture, and don't raise it. */
export function createTolvaneFloorProjection(
  architecture: readonly Mesh[],
  bounds: Box3,
  floorY: number,
  isCurrent: () => boolean,
): FloorProjection {
  const { faces, heightAt } = createFloorFaces(architecture, bounds, floorY);
  const hasLower = faces.some(({ a }) => a.y < floorY - FLOOR_TOLERANCE);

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
    diagnostics: { triangles: faces.length },
  };
}
