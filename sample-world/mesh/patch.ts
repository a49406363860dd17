import type { Paint } from "../paint/paint.ts";

export type Vec3 = [number, number, number];

/**
 * A curved rectangle of surface: a grid of vertices that carries its own rectangle ("chart") of
 * the room's atlas. Everything in a room is made of patches, so that unwrapping needs no search:
 * the atlas only packs rectangles. Counter-clockwise from outside, `u` × `v` points outwards.
 */
export interface Patch {
  columns: number;
  rows: number;
  /** x, y, z of each vertex in metres, row by row. */
  points: Float32Array;
  normals: Float32Array;
  /** The vertices before any placement: textures cling to these, not to the room. */
  grain: Float32Array;
  /** Chart position of each column and row, 0..1, by length along the surface. */
  s: Float32Array;
  t: Float32Array;
  /** Metres of surface that the chart stands for. */
  width: number;
  height: number;
  paint: Paint;
  /** Texel density relative to the room's; below 1 for what is rarely seen. */
  detail: number;
  /**
   * Above 0: a thin sheet of that thickness in metres, open to light from both sides. Its back is
   * written as a second layer with the same texels, closed along the border.
   */
  sheet: number;
  /** Moves the texture, so that two equal boards don't share their grain. */
  seed: number;
  /** Cells without surface: window openings in a wall. By column and row of the cell. */
  hole?: (column: number, row: number) => boolean;
}

export interface PatchShape {
  paint: Paint;
  detail?: number;
  sheet?: number;
  seed?: number;
}

export interface PatchGrid extends PatchShape {
  /** Parameters of the vertex columns and rows, ascending from 0 to 1, or how many cells. */
  us: number | readonly number[];
  vs: number | readonly number[];
  at(u: number, v: number): Vec3;
  /** Outward normal; measured from `at` when absent. */
  normal?(u: number, v: number): Vec3;
  /** Texture coordinates of a point; the point itself when absent. */
  grain?(point: Vec3): Vec3;
  hole?: Patch["hole"];
}

export function steps(count: number): number[] {
  return Array.from({ length: count + 1 }, (_, index) => index / count);
}

export function createPatch(grid: PatchGrid): Patch {
  const us = typeof grid.us === "number" ? steps(grid.us) : grid.us;
  const vs = typeof grid.vs === "number" ? steps(grid.vs) : grid.vs;
  const count = us.length * vs.length;
  const points = new Float32Array(count * 3);
  const normals = new Float32Array(count * 3);
  const grain = new Float32Array(count * 3);
  let cursor = 0;
  for (const v of vs) {
    for (const u of us) {
      const point = grid.at(u, v);
      points.set(point, cursor);
      normals.set(grid.normal?.(u, v) ?? measuredNormal(grid.at, u, v), cursor);
      grain.set(grid.grain?.(point) ?? point, cursor);
      cursor += 3;
    }
  }
  const across = lengths(points, us.length, vs.length, 3, us.length * 3);
  const along = lengths(points, vs.length, us.length, us.length * 3, 3);
  return {
    columns: us.length,
    rows: vs.length,
    points,
    normals,
    grain,
    s: across.marks,
    t: along.marks,
    width: across.total,
    height: along.total,
    paint: grid.paint,
    detail: grid.detail ?? 1,
    sheet: grid.sheet ?? 0,
    seed: grid.seed ?? 0,
    hole: grid.hole,
  };
}

/** Normal by small differences; near a pole, where one of them vanishes, taken a little inside. */
function measuredNormal(at: PatchGrid["at"], u: number, v: number): Vec3 {
  for (const inset of [0, 0.004, 0.02]) {
    const cu = Math.min(1 - inset, Math.max(inset, u));
    const cv = Math.min(1 - inset, Math.max(inset, v));
    const step = 0.002;
    const [u0, u1] = [Math.max(0, cu - step), Math.min(1, cu + step)];
    const [v0, v1] = [Math.max(0, cv - step), Math.min(1, cv + step)];
    const normal = cross(subtract(at(u1, cv), at(u0, cv)), subtract(at(cu, v1), at(cu, v0)));
    const size = Math.hypot(...normal);
    if (size > 1e-10) return [normal[0] / size, normal[1] / size, normal[2] / size];
  }
  return [0, 1, 0];
}

/** Mean distances between neighbouring grid lines, as running shares of their total. */
function lengths(points: Float32Array, lines: number, spans: number, step: number, next: number) {
  const marks = new Float32Array(lines);
  let total = 0;
  for (let line = 1; line < lines; line++) {
    let sum = 0;
    for (let span = 0; span < spans; span++) {
      const a = (line - 1) * step + span * next;
      const b = line * step + span * next;
      sum += Math.hypot(
        points[a]! - points[b]!,
        points[a + 1]! - points[b + 1]!,
        points[a + 2]! - points[b + 2]!,
      );
    }
    total += sum / spans;
    marks[line] = total;
  }
  const safe = total || 1e-6;
  for (let line = 0; line < lines; line++) marks[line] = marks[line]! / safe;
  return { marks, total: safe };
}

export function subtract(a: Vec3, b: Vec3): Vec3 {
  return [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
}

export function cross(a: Vec3, b: Vec3): Vec3 {
  return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
}

export function normalize(a: Vec3): Vec3 {
  const size = Math.hypot(...a) || 1;
  return [a[0] / size, a[1] / size, a[2] / size];
}

export interface Placement {
  x?: number;
  y?: number;
  z?: number;
  /** Radians about the vertical, after `roll` about z and `pitch` about x. */
  turn?: number;
  pitch?: number;
  roll?: number;
}

/** Moves patches without touching the originals: roll, then pitch, then turn, then shift. */
export function place(patches: readonly Patch[], placement: Placement): Patch[] {
  const rotate = rotation(placement);
  return patches.map((patch) => ({
    ...patch,
    points: mapPoints(patch.points, (point) => placePoint(point, placement, rotate)),
    normals: mapPoints(patch.normals, rotate),
  }));
}

export function placePoint(point: Vec3, placement: Placement, rotate = rotation(placement)): Vec3 {
  const { x = 0, y = 0, z = 0 } = placement;
  const [px, py, pz] = rotate(point);
  return [px + x, py + y, pz + z];
}

/** Bends patches by any smooth map of space; normals are measured anew from the grid. */
export function bend(patches: readonly Patch[], map: (point: Vec3) => Vec3): Patch[] {
  return patches.map((patch) => {
    const points = mapPoints(patch.points, map);
    const normals = new Float32Array(patch.normals.length);
    const step = 0.001;
    for (let at = 0; at < normals.length; at += 3) {
      const p: Vec3 = [patch.points[at]!, patch.points[at + 1]!, patch.points[at + 2]!];
      const n: Vec3 = [patch.normals[at]!, patch.normals[at + 1]!, patch.normals[at + 2]!];
      const side = normalize(cross(Math.abs(n[1]) < 0.9 ? [0, 1, 0] : [1, 0, 0], n));
      const other = cross(n, side);
      const base = map(p);
      const du = subtract(map(shifted(p, side, step)), base);
      const dv = subtract(map(shifted(p, other, step)), base);
      normals.set(normalize(cross(du, dv)), at);
    }
    return { ...patch, points, normals };
  });
}

function shifted(p: Vec3, direction: Vec3, by: number): Vec3 {
  return [p[0] + direction[0] * by, p[1] + direction[1] * by, p[2] + direction[2] * by];
}

function mapPoints(points: Float32Array, map: (point: Vec3) => Vec3): Float32Array {
  const mapped = new Float32Array(points.length);
  for (let at = 0; at < points.length; at += 3) {
    mapped.set(map([points[at]!, points[at + 1]!, points[at + 2]!]), at);
  }
  return mapped;
}

function rotation({ turn = 0, pitch = 0, roll = 0 }: Placement) {
  const [st, ct, sp, cp, sr, cr] = [
    Math.sin(turn),
    Math.cos(turn),
    Math.sin(pitch),
    Math.cos(pitch),
    Math.sin(roll),
    Math.cos(roll),
  ];
  return ([x, y, z]: Vec3): Vec3 => {
    const rx = x * cr - y * sr;
    const ry = x * sr + y * cr;
    const py = ry * cp - z * sp;
    const pz = ry * sp + z * cp;
    return [rx * ct + pz * st, py, -rx * st + pz * ct];
  };
}
