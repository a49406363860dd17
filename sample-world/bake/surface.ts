/*
 * Turns a chart position on a patch into a point in space, a unit normal and the values its paint
 * reads. It finds the grid cell, then blends the corners of one of the cell's two triangles. The
 * caller owns the record, and each read overwrites all of it.
 */
import type { Patch } from "../mesh/patch.ts";
import type { SurfacePoint } from "../paint/paint.ts";

/** A place on a patch: position, normal and what its paint wants to know. */
export interface Surface extends SurfacePoint {
  x: number;
  y: number;
  z: number;
  nx: number;
  ny: number;
  nz: number;
  /** Cell of the grid that the point lies in. */
  column: number;
  row: number;
}

export function createSurface(): Surface {
  return {
    gx: 0,
    gy: 0,
    gz: 0,
    s: 0,
    t: 0,
    u: 0,
    v: 0,
    seed: 0,
    x: 0,
    y: 0,
    z: 0,
    nx: 0,
    ny: 0,
    nz: 0,
    column: 0,
    row: 0,
  };
}

/**
 * The marks must ascend. A value on an inner mark belongs to the cell before it, and one past the
 * end stays in the last cell: with marks 0, 0.5, 1, 0.5 gives 0 and 1.2 gives 1.
 */
function cellOf(marks: Float32Array, value: number): number {
  let cell = 0;
  while (cell < marks.length - 2 && marks[cell + 1]! < value) cell++;
  return cell;
}

/** Reads a patch at chart position (s, t), along the same triangles as the written mesh. */
export function readSurface(patch: Patch, s: number, t: number, out: Surface): void {
  const { columns, points, normals, grain } = patch;
  const column = cellOf(patch.s, s);
  const row = cellOf(patch.t, t);
  const [s0, s1, t0, t1] = [
    patch.s[column]!,
    patch.s[column + 1]!,
    patch.t[row]!,
    patch.t[row + 1]!,
  ];
  // A cell without width would divide by zero, so it reads from its first edge.
  const p = s1 > s0 ? Math.min(1, Math.max(0, (s - s0) / (s1 - s0))) : 0;
  const q = t1 > t0 ? Math.min(1, Math.max(0, (t - t0) / (t1 - t0))) : 0;
  const a = (row * columns + column) * 3;
  const c = a + (columns + 1) * 3;
  // The diagonal from a to c splits the cell. At p = 0.75, q = 0.25 the third corner is the next
  // column's, and the weights of a, b, c are 0.25, 0.5, 0.25.
  const b = p >= q ? a + 3 : a + columns * 3;
  const [wc, wb] = p >= q ? [q, p - q] : [p, q - p];
  const wa = 1 - wb - wc;
  out.column = column;
  out.row = row;
  out.s = s;
  out.t = t;
  out.u = s * patch.width;
  out.v = t * patch.height;
  out.seed = patch.seed;
  out.x = points[a]! * wa + points[b]! * wb + points[c]! * wc;
  out.y = points[a + 1]! * wa + points[b + 1]! * wb + points[c + 1]! * wc;
  out.z = points[a + 2]! * wa + points[b + 2]! * wb + points[c + 2]! * wc;
  out.gx = grain[a]! * wa + grain[b]! * wb + grain[c]! * wc;
  out.gy = grain[a + 1]! * wa + grain[b + 1]! * wb + grain[c + 1]! * wc;
  out.gz = grain[a + 2]! * wa + grain[b + 2]! * wb + grain[c + 2]! * wc;
  const nx = normals[a]! * wa + normals[b]! * wb + normals[c]! * wc;
  const ny = normals[a + 1]! * wa + normals[b + 1]! * wb + normals[c + 1]! * wc;
  const nz = normals[a + 2]! * wa + normals[b + 2]! * wb + normals[c + 2]! * wc;
  // Normals that cancel out leave a zero vector here instead of NaN.
  const size = Math.sqrt(nx * nx + ny * ny + nz * nz) || 1;
  out.nx = nx / size;
  out.ny = ny / size;
  out.nz = nz / size;
}
