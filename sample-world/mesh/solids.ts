import { createPatch, type Patch, type PatchShape, type Vec3 } from "./patch.ts";

/** The six sides of a box: outward normal, then the two axes that run along the side. */
const SIDES: readonly { name: Side; normal: Vec3; u: Vec3; v: Vec3 }[] = [
  { name: "front", normal: [0, 0, 1], u: [1, 0, 0], v: [0, 1, 0] },
  { name: "back", normal: [0, 0, -1], u: [-1, 0, 0], v: [0, 1, 0] },
  { name: "right", normal: [1, 0, 0], u: [0, 0, -1], v: [0, 1, 0] },
  { name: "left", normal: [-1, 0, 0], u: [0, 0, 1], v: [0, 1, 0] },
  { name: "top", normal: [0, 1, 0], u: [1, 0, 0], v: [0, 0, -1] },
  { name: "bottom", normal: [0, -1, 0], u: [1, 0, 0], v: [0, 0, 1] },
];

export type Side = "front" | "back" | "right" | "left" | "top" | "bottom";

export interface BoxShape extends PatchShape {
  /** Width (x), height (y), depth (z) in metres. The box stands on y = 0, centred in x and z. */
  size: Vec3;
  /** Radius of the edges; 0 gives a plain box. */
  round?: number;
  /** Cells across half an edge's rounding. */
  roundSteps?: number;
  /** Cells across the flat middle of each side, for boxes that will be bent. */
  cells?: number;
  /** Sides with a paint of their own. */
  paints?: Partial<Record<Side, PatchShape["paint"]>>;
  /** Sides seen by nobody get few texels; the bottom always does. */
  hidden?: readonly Side[];
}

/** Few texels go to sides that only face the floor or a wall. */
const HIDDEN_DETAIL = 0.2;

export function box(shape: BoxShape): Patch[] {
  const [w, h, d] = shape.size;
  const half: Vec3 = [w / 2, h / 2, d / 2];
  const round = Math.min(shape.round ?? 0, half[0], half[1], half[2]);
  const grain = alongLongest(shape.size);
  return SIDES.map((side) => {
    const reach = dot(side.normal, half, true);
    const [hu, hv] = [dot(side.u, half, true), dot(side.v, half, true)];
    const us = edgeLines(hu, round, shape.roundSteps ?? 1, shape.cells ?? 1);
    const vs = edgeLines(hv, round, shape.roundSteps ?? 1, shape.cells ?? 1);
    const onSide = (u: number, v: number): Vec3 =>
      combine(side, reach, (u * 2 - 1) * hu, (v * 2 - 1) * hv);
    const core = (q: Vec3): Vec3 => q.map((c, i) => clamp(c, half[i]! - round)) as Vec3;
    const normal = (u: number, v: number): Vec3 => {
      if (round === 0) return side.normal;
      const q = onSide(u, v);
      const c = core(q);
      const away: Vec3 = [q[0] - c[0], q[1] - c[1], q[2] - c[2]];
      const size = Math.hypot(...away);
      return [away[0] / size, away[1] / size, away[2] / size];
    };
    const hidden = side.name === "bottom" || shape.hidden?.includes(side.name);
    return createPatch({
      ...shape,
      paint: shape.paints?.[side.name] ?? shape.paint,
      detail: (shape.detail ?? 1) * (hidden ? HIDDEN_DETAIL : 1),
      us,
      vs,
      normal,
      at(u, v) {
        const q = onSide(u, v);
        const c = core(q);
        const n = normal(u, v);
        return round === 0
          ? [q[0], q[1] + half[1], q[2]]
          : [c[0] + n[0] * round, c[1] + n[1] * round + half[1], c[2] + n[2] * round];
      },
      grain,
    });
  });
}

export interface CushionShape extends PatchShape {
  size: Vec3;
  /** How boxy: 2 is an ellipsoid, 10 nearly a box. One value, or one for each axis. */
  power?: number | Vec3;
  /** Cells across the body: one number, or one for each axis. */
  cells?: number | Vec3;
  hidden?: readonly Side[];
}

/** A stuffed body: flat in the middle, soft all around. Stands on y = 0. */
export function cushion(shape: CushionShape): Patch[] {
  const half: Vec3 = [shape.size[0] / 2, shape.size[1] / 2, shape.size[2] / 2];
  const power = shape.power ?? 5;
  const powers: Vec3 = typeof power === "number" ? [power, power, power] : power;
  const cells = shape.cells ?? 6;
  const linesAlong = (axis: Vec3) =>
    cushionLines(typeof cells === "number" ? cells : dot(axis, cells, true));
  const fill = (q: Vec3, k: number) =>
    q.reduce((sum, c, i) => sum + Math.abs((c * k) / half[i]!) ** powers[i]!, 0);
  return SIDES.map((side) => {
    const reach = dot(side.normal, half, true);
    const [hu, hv] = [dot(side.u, half, true), dot(side.v, half, true)];
    const at = (u: number, v: number): Vec3 => {
      const q = combine(side, reach, (u * 2 - 1) * hu, (v * 2 - 1) * hv);
      let [low, high] = [0.3, 1.0001];
      for (let round = 0; round < 26; round++) {
        const middle = (low + high) / 2;
        if (fill(q, middle) > 1) high = middle;
        else low = middle;
      }
      return [q[0] * low, q[1] * low + half[1], q[2] * low];
    };
    const hidden = side.name === "bottom" || shape.hidden?.includes(side.name);
    return createPatch({
      ...shape,
      detail: (shape.detail ?? 1) * (hidden ? HIDDEN_DETAIL : 1),
      us: linesAlong(side.u),
      vs: linesAlong(side.v),
      at,
      normal(u, v) {
        const p = at(u, v);
        const c: Vec3 = [p[0], p[1] - half[1], p[2]];
        const slope = c.map(
          (value, i) =>
            (Math.sign(value) * powers[i]! * Math.abs(value / half[i]!) ** (powers[i]! - 1)) /
            half[i]!,
        ) as Vec3;
        const size = Math.hypot(...slope) || 1;
        return [slope[0] / size, slope[1] / size, slope[2] / size];
      },
    });
  });
}

/** Grid lines that draw together where the body turns. */
function cushionLines(cells: number): number[] {
  return Array.from({ length: cells + 1 }, (_, i) => {
    const x = (i / cells) * 2 - 1;
    return (Math.sign(x) * Math.abs(x) ** 0.75 + 1) / 2;
  });
}

export interface PillowShape extends PatchShape {
  /** Width, height and thickness; the pillow lies in the x–y plane around the origin. */
  size: Vec3;
  cells?: number;
}

/** A throw pillow: two bulging faces that meet in a seam, corners drawn to points. */
export function pillow(shape: PillowShape): Patch[] {
  const [w, h, thick] = shape.size;
  const cells = shape.cells ?? 8;
  const bulge = (a: number, b: number) => ((1 - a ** 4) * (1 - b ** 4)) ** 0.55 * (thick / 2);
  const face = (front: boolean) =>
    createPatch({
      ...shape,
      detail: (shape.detail ?? 1) * (front ? 1 : 0.5),
      us: cells,
      vs: cells,
      at(u, v) {
        const [a, b] = [u * 2 - 1, v * 2 - 1];
        const pinchA = 1 - 0.09 * (1 - b * b) * a * a;
        const pinchB = 1 - 0.09 * (1 - a * a) * b * b;
        const x = (a * pinchA * w) / 2;
        const z = bulge(a, b);
        return [front ? x : -x, (b * pinchB * h) / 2, front ? z : -z];
      },
    });
  return [face(true), face(false)];
}

/** Grain coordinates with the longest side first: boards are cut along the fibre. */
function alongLongest(size: Vec3): (point: Vec3) => Vec3 {
  const [w, h, d] = size;
  if (w >= h && w >= d) return (p) => p;
  if (h >= d) return ([x, y, z]) => [y, x, z];
  return ([x, y, z]) => [z, y, x];
}

function combine(side: { normal: Vec3; u: Vec3; v: Vec3 }, n: number, u: number, v: number): Vec3 {
  return [0, 1, 2].map((i) => side.normal[i]! * n + side.u[i]! * u + side.v[i]! * v) as Vec3;
}

function dot(a: Vec3, b: Vec3, absolute: boolean): number {
  return a.reduce((sum, c, i) => sum + (absolute ? Math.abs(c) : c) * b[i]!, 0);
}

function clamp(value: number, limit: number): number {
  return Math.max(-limit, Math.min(limit, value));
}

/** Grid lines over a side: dense where the edges turn, `cells` in the flat middle. */
function edgeLines(half: number, round: number, stepCount: number, cells: number): number[] {
  const rim = round / (2 * half);
  const turning = Array.from({ length: round > 0 ? stepCount : 0 }, (_, step) => {
    const angle = (Math.PI / 4) * (1 - step / stepCount);
    return rim * (1 - Math.tan(angle));
  });
  const flat = Array.from({ length: cells + 1 }, (_, i) => rim + (1 - 2 * rim) * (i / cells));
  const lines = [...turning, ...flat, ...turning.map((line) => 1 - line).reverse()];
  return lines.filter((line, index) => index === 0 || line - lines[index - 1]! > 1e-6);
}
