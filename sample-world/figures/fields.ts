/**
 * Shapes as signed distances: negative inside, in metres. None needs to be exact, but none may grow
 * much faster than the true distance, or the mesher skips surface that is there.
 */
import { CatmullRomCurve3, Vector3 } from "three";
import type { Point } from "./rig.ts";

/** Any number that depends on a place: a distance, a share of weight, a position on a ramp. */
export type Field = (x: number, y: number, z: number) => number;

/** A place on a tube and the tube's radius there. */
export type Knot = readonly [x: number, y: number, z: number, radius: number];

export const length = (x: number, y: number, z = 0) => Math.sqrt(x * x + y * y + z * z);
export const clamp = (value: number, low = 0, high = 1) => Math.min(high, Math.max(low, value));
export const mix = (from: number, to: number, share: number) => from + (to - from) * share;

/** Smoothly from 0 at `from` to 1 at `to`; `to` may be the smaller. */
export function ease(from: number, to: number, value: number): number {
  const t = clamp((value - from) / (to - from));
  return t * t * (3 - 2 * t);
}

export function softMin(a: number, b: number, width: number): number {
  const overlap = width - Math.abs(a - b);
  return overlap > 0 ? Math.min(a, b) - (overlap * overlap) / (4 * width) : Math.min(a, b);
}

export const softMax = (a: number, b: number, width: number) => -softMin(-a, -b, width);

export function ball([cx, cy, cz]: Point, radius: number): Field {
  return (x, y, z) => length(x - cx, y - cy, z - cz) - radius;
}

export function ellipsoid([cx, cy, cz]: Point, [a, b, c]: Point): Field {
  return (x, y, z) => {
    const u = (x - cx) / a;
    const v = (y - cy) / b;
    const w = (z - cz) / c;
    const reach = length(u, v, w);
    return reach > 0 ? (reach * (reach - 1)) / length(u / a, v / b, w / c) : -Math.min(a, b, c);
  };
}

/** A cone with round ends. */
export function cone([ax, ay, az, from]: Knot, [bx, by, bz, to]: Knot): Field {
  const size = length(bx - ax, by - ay, bz - az);
  const [u, v, w] = [(bx - ax) / size, (by - ay) / size, (bz - az) / size];
  // The nearest of the cone's spheres lies towards the thick end; without this, a tube has ridges.
  const lean = Math.tan(Math.asin(clamp((to - from) / size, -0.9, 0.9)));
  return (x, y, z) => {
    const along = (x - ax) * u + (y - ay) * v + (z - az) * w;
    const off = length(x - ax - u * along, y - ay - v * along, z - az - w * along);
    const nearest = clamp(along + lean * off, 0, size);
    return length(off, along - nearest) - mix(from, to, nearest / size);
  };
}

/** A ring around an axis through its centre. */
export function ring([cx, cy, cz]: Point, axis: Point, radius: number, thickness: number): Field {
  const { x: u, y: v, z: w } = new Vector3(...axis).normalize();
  return (x, y, z) => {
    const along = (x - cx) * u + (y - cy) * v + (z - cz) * w;
    const off = length(x - cx - u * along, y - cy - v * along, z - cz - w * along);
    return length(off - radius, along) - thickness;
  };
}

/** Beyond this distance from its bounding sphere, a tube is taken for that sphere. */
const TUBE_MARGIN = 0.065;

/** A tube along a spline. Its pieces are joined hard: soft joints would swell. */
export function tube(knots: readonly Knot[], pieces = 4 * (knots.length - 1)): Field {
  const path = new CatmullRomCurve3(knots.map(([x, y, z]) => new Vector3(x, y, z)));
  const girth = new CatmullRomCurve3(knots.map((knot, index) => new Vector3(knot[3], index, 0)));
  const along = Array.from({ length: pieces + 1 }, (_, index): Knot => {
    const { x, y, z } = path.getPoint(index / pieces);
    return [x, y, z, girth.getPoint(index / pieces).x];
  });
  const exact = blend(0, ...along.slice(1).map((knot, index) => cone(along[index]!, knot)));
  const { x: cx, y: cy, z: cz } = path.getPointAt(0.5);
  const radius = Math.max(...along.map(([x, y, z, r]) => length(x - cx, y - cy, z - cz) + r));
  const bounds = ball([cx, cy, cz], radius);
  return (x, y, z) => {
    const far = bounds(x, y, z);
    return far > TUBE_MARGIN ? far : exact(x, y, z);
  };
}

/** The union of shapes, with fillets of about this width. */
export function blend(width: number, ...shapes: Field[]): Field {
  return (x, y, z) => {
    let distance = Number.POSITIVE_INFINITY;
    for (const shape of shapes) distance = softMin(distance, shape(x, y, z), width);
    return distance;
  };
}

/** What lies inside all the shapes, with edges rounded over about this width. */
export function within(width: number, ...shapes: Field[]): Field {
  return (x, y, z) => {
    let distance = Number.NEGATIVE_INFINITY;
    for (const shape of shapes) distance = softMax(distance, shape(x, y, z), width);
    return distance;
  };
}

export function outside(shape: Field): Field {
  return (x, y, z) => -shape(x, y, z);
}

export function grown(shape: Field, by: number): Field {
  return (x, y, z) => shape(x, y, z) - by;
}

/** The figure's left half of a field, on both sides. */
export function mirrored(field: Field): Field {
  return (x, y, z) => field(Math.abs(x), y, z);
}

export function moved(field: Field, [dx, dy, dz]: Point): Field {
  return (x, y, z) => field(x - dx, y - dy, z - dz);
}

/** All that lies between two heights. */
export function layer(low: number, high: number): Field {
  return (_x, y) => Math.max(low - y, y - high);
}

/** The outward direction, measured over `step` metres to either side. */
export function normalAt(shape: Field, [x, y, z]: Point, step: number): Point {
  const dx = shape(x + step, y, z) - shape(x - step, y, z);
  const dy = shape(x, y + step, z) - shape(x, y - step, z);
  const dz = shape(x, y, z + step) - shape(x, y, z - step);
  const size = length(dx, dy, dz);
  return size > 0 ? [dx / size, dy / size, dz / size] : [0, 1, 0];
}

/** The point of a shape that one sees from the front at (x, y), moved `lift` metres nearer. */
export function frontOf(shape: Field, x: number, y: number, lift = 0): Point {
  let z = 0.8;
  for (let step = 0; step < 48; step++) z -= 0.8 * shape(x, y, z);
  return [x, y, z + lift];
}
