import type { Ray } from "three";

/**
 * Where a ray meets a triangle, in lengths of the ray's direction, or -1. The corners are the points
 * whose x stands at `a`, `b` and `c` of `points`.
 */
export type TriangleRay = (points: ArrayLike<number>, a: number, b: number, c: number) => number;

/**
 * The renderer's own two-sided test of a ray against triangles, down to the last bit, with all that
 * depends on the ray alone worked out once.
 */
export function createTriangleRay({ origin, direction }: Ray): TriangleRay {
  const x = Math.abs(direction.x);
  const y = Math.abs(direction.y);
  const z = Math.abs(direction.z);
  const kz = x >= y && x >= z ? 0 : y >= z ? 1 : 2;
  const dz = direction.getComponent(kz);
  if (dz === 0) return () => -1;
  // A negative main direction swaps the other two, which keeps the winding.
  const kx = (kz + (dz > 0 ? 1 : 2)) % 3;
  const ky = (kz + (dz > 0 ? 2 : 1)) % 3;
  const ox = origin.getComponent(kx);
  const oy = origin.getComponent(ky);
  const oz = origin.getComponent(kz);
  const sx = direction.getComponent(kx) / dz;
  const sy = direction.getComponent(ky) / dz;
  const sz = 1 / dz;

  return (points, a, b, c) => {
    const akz = points[a + kz] - oz;
    const bkz = points[b + kz] - oz;
    const ckz = points[c + kz] - oz;
    const ax = points[a + kx] - ox - sx * akz;
    const bx = points[b + kx] - ox - sx * bkz;
    const cx = points[c + kx] - ox - sx * ckz;
    if (ax > 0 ? bx > 0 && cx > 0 : ax < 0 && bx < 0 && cx < 0) return -1;
    const ay = points[a + ky] - oy - sy * akz;
    const by = points[b + ky] - oy - sy * bkz;
    const cy = points[c + ky] - oy - sy * ckz;
    if (ay > 0 ? by > 0 && cy > 0 : ay < 0 && by < 0 && cy < 0) return -1;
    const u = cx * by - cy * bx;
    const v = ax * cy - ay * cx;
    const w = bx * ay - by * ax;
    if ((u < 0 || v < 0 || w < 0) && (u > 0 || v > 0 || w > 0)) return -1;
    const sum = u + v + w;
    if (sum === 0) return -1;
    const scaled = sz * (u * akz + v * bkz + w * ckz);
    return (sum > 0 ? scaled < 0 : scaled > 0) ? -1 : scaled / sum;
  };
}
