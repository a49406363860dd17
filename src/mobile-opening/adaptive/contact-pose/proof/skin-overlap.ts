/**
 * Finds the skin that lies inside a mesh. Boxes rule out most patches; in the rest, a vertex counts
 * the faces straight above it. That costs a hundredth of measuring all its ways out.
 */
import { Box3, type Triangle, Vector3 } from "three";
import type { Triple } from "../../../../lib/numbers.ts";
import { type SkinPatch, type SkinVertex, skinVertex } from "../../../body/pose/body-skin.ts";
import {
  getSeatSurfaceQuery,
  type Solid,
} from "../../../body/surfaces/presence-seat-surface-guard.ts";
import {
  evaluateSeatEnvelope,
  type Penetration,
  SKIN_TOLERANCE,
} from "../../../body/surfaces/seat-envelope.ts";
import type { MeshTriangleIndex } from "../../../geometry/presence-geometry-runtime.ts";

export interface BodyVertex extends SkinVertex {
  isCore: boolean;
  /** Metres up to the highest face over it that looks up. */
  cover: number;
}

/** Corner a, the edges to b and c, and twice the area seen from above, negative if it looks down. */
const FACE_NUMBERS = 10;

const column = new Box3();
const closest = new Vector3();
/** The faces over one patch. */
let faces = new Float64Array(256 * FACE_NUMBERS);
let faceEnd = 0;

function keepFace({ a, b, c }: Triangle): boolean {
  const { min, max } = column;
  if (Math.max(a.y, b.y, c.y) < min.y) return false;
  if (Math.max(a.x, b.x, c.x) < min.x || Math.min(a.x, b.x, c.x) > max.x) return false;
  if (Math.max(a.z, b.z, c.z) < min.z || Math.min(a.z, b.z, c.z) > max.z) return false;
  const area = (b.z - a.z) * (c.x - a.x) - (b.x - a.x) * (c.z - a.z);
  if (Math.abs(area) < 1e-14) return false;
  if (faceEnd === faces.length) {
    const kept = faces;
    faces = new Float64Array(2 * kept.length);
    faces.set(kept);
  }
  // `toArray` serves every kind of array in the page, which makes it slow here.
  faces[faceEnd] = a.x;
  faces[faceEnd + 1] = a.y;
  faces[faceEnd + 2] = a.z;
  faces[faceEnd + 3] = b.x - a.x;
  faces[faceEnd + 4] = b.y - a.y;
  faces[faceEnd + 5] = b.z - a.z;
  faces[faceEnd + 6] = c.x - a.x;
  faces[faceEnd + 7] = c.y - a.y;
  faces[faceEnd + 8] = c.z - a.z;
  faces[faceEnd + 9] = area;
  faceEnd += FACE_NUMBERS;
  return false;
}

/** 0 unless more of the faces over a point look up than down. */
function coverOver(x: number, y: number, z: number): number {
  let solids = 0;
  let cover = 0;
  for (let at = 0; at < faceEnd; at += FACE_NUMBERS) {
    const dx = x - faces[at];
    const dz = z - faces[at + 2];
    const area = faces[at + 9];
    const u = (dz * faces[at + 6] - dx * faces[at + 8]) / area;
    if (u < 0 || u > 1) continue;
    const v = (dx * faces[at + 5] - dz * faces[at + 3]) / area;
    if (v < 0 || u + v > 1) continue;
    const rise = faces[at + 1] + u * faces[at + 4] + v * faces[at + 7] - y;
    if (rise <= 0) continue;
    solids += Math.sign(area);
    if (area > 0 && rise > cover) cover = rise;
  }
  return solids > 0 ? cover : 0;
}

/** Has all that are inside, and also those under a part that lacks its underside. */
export function coveredVertices(patches: readonly SkinPatch[], solid: Solid): BodyVertex[] {
  const bounds = solid.bounds();
  const covered: BodyVertex[] = [];
  let indices: MeshTriangleIndex[] | undefined;
  for (const patch of patches) {
    if (!patch.bounds.intersectsBox(bounds)) continue;
    column.copy(patch.bounds).max.y = bounds.max.y;
    faceEnd = 0;
    indices ??= getSeatSurfaceQuery(solid)?.indices() ?? [];
    for (const index of indices) index.query(column, keepFace);
    if (!faceEnd) continue;
    const { positions: at } = patch;
    for (const vertex of patch.vertices) {
      const cover = coverOver(at[3 * vertex], at[3 * vertex + 1], at[3 * vertex + 2]);
      if (cover <= SKIN_TOLERANCE) continue;
      covered.push(
        Object.assign(skinVertex(patch, vertex), { isCore: patch.isCore[vertex] === 1, cover }),
      );
    }
  }
  return covered;
}

/** All ways out of a point, or nothing if it isn't inside after all. */
export function measureOverlap(position: Triple, solid: Solid): Penetration | undefined {
  const scan = evaluateSeatEnvelope([{ position }], solid);
  return scan.status === "invalid" ? undefined : scan.intersections[0];
}

/** The first of some points that lies inside the solid, or nearer to a face of it than `radius`. */
export function firstPierced(points: readonly Vector3[], radius: number, solid: Solid) {
  const reach = solid.bounds().clone().expandByScalar(radius);
  const near = points.filter((point) => reach.containsPoint(point));
  const indices = near.length ? (getSeatSurfaceQuery(solid)?.indices() ?? []) : [];
  return near.find((point) => {
    column.set(point, point).expandByScalar(radius);
    const touches = (face: Triangle) =>
      face.closestPointToPoint(point, closest).distanceTo(point) < radius;
    if (indices.some((index) => index.query(column, touches))) return true;
    return measureOverlap(point.toArray(), solid) !== undefined;
  });
}
