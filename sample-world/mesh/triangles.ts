import type { Patch, Vec3 } from "./patch.ts";

export interface Triangles {
  /** x, y, z and chart position (0..1, 0..1) of each vertex. */
  points: number[];
  places: number[];
  indices: number[];
}

/**
 * The patch as triangles, the back of a thin sheet included. Cells are cut from their first to
 * their third corner; the baker interpolates the same way, so texels lie exactly on the surface.
 */
export function triangulate(patch: Patch): Triangles {
  const { columns, rows } = patch;
  const mesh: Triangles = { points: [], places: [], indices: [] };
  addLayer(mesh, patch, 0);
  if (patch.sheet > 0) addLayer(mesh, patch, patch.sheet);
  const layer = columns * rows;
  for (let row = 0; row + 1 < rows; row++) {
    for (let column = 0; column + 1 < columns; column++) {
      if (patch.hole?.(column, row)) continue;
      const a = row * columns + column;
      const [b, c, d] = [a + 1, a + columns + 1, a + columns];
      addTriangle(mesh, a, b, c);
      addTriangle(mesh, a, c, d);
      if (patch.sheet > 0) {
        addTriangle(mesh, a + layer, c + layer, b + layer);
        addTriangle(mesh, a + layer, d + layer, c + layer);
      }
    }
  }
  return mesh;
}

/** Vertices pushed inwards by `depth`, except along the border, where both layers meet. */
function addLayer(mesh: Triangles, patch: Patch, depth: number) {
  for (let row = 0; row < patch.rows; row++) {
    for (let column = 0; column < patch.columns; column++) {
      const at = (row * patch.columns + column) * 3;
      const border =
        row === 0 || column === 0 || row === patch.rows - 1 || column === patch.columns - 1;
      for (let axis = 0; axis < 3; axis++) {
        const inset = border ? 0 : patch.normals[at + axis]! * depth;
        mesh.points.push(Math.fround(patch.points[at + axis]! - inset));
      }
      mesh.places.push(patch.s[column]!, patch.t[row]!);
    }
  }
}

function addTriangle(mesh: Triangles, a: number, b: number, c: number) {
  const p = mesh.points;
  const [ax, ay, az] = [p[a * 3]!, p[a * 3 + 1]!, p[a * 3 + 2]!];
  const [ux, uy, uz] = [p[b * 3]! - ax, p[b * 3 + 1]! - ay, p[b * 3 + 2]! - az];
  const [vx, vy, vz] = [p[c * 3]! - ax, p[c * 3 + 1]! - ay, p[c * 3 + 2]! - az];
  const area = Math.hypot(uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx);
  if (area > 1e-10) mesh.indices.push(a, b, c);
}

export interface Bounds {
  min: Vec3;
  max: Vec3;
}

/** The box around the written triangles. */
export function boundsOf(patches: readonly Patch[]): Bounds {
  const min: Vec3 = [Infinity, Infinity, Infinity];
  const max: Vec3 = [-Infinity, -Infinity, -Infinity];
  for (const patch of patches) {
    triangulate(patch).points.forEach((value, at) => {
      const axis = at % 3;
      min[axis] = Math.min(min[axis]!, value);
      max[axis] = Math.max(max[axis]!, value);
    });
  }
  return { min, max };
}

/** Stretches patches a little so that they fill a box exactly. */
export function fitTo(patches: readonly Patch[], { min, max }: Bounds): Patch[] {
  const from = boundsOf(patches);
  const scale = max.map(
    (value, axis) => (value - min[axis]!) / (from.max[axis]! - from.min[axis]!),
  );
  return patches.map((patch) => ({
    ...patch,
    points: patch.points.map((value, at) => {
      const axis = at % 3;
      return min[axis]! + (value - from.min[axis]!) * scale[axis]!;
    }),
  }));
}
