/** Turned rectangles on a plan: where furniture stands, and what must stay free before it. */
import { type Box3, type Matrix4, Vector3 } from "three";

/** Its corners in their order around it. */
export type Footprint = readonly Vector3[];

export function footprintOf({ min, max }: Box3, place: Matrix4, margin = 0): Footprint {
  const [left, right] = [min.x - margin, max.x + margin];
  const [back, front] = [min.z - margin, max.z + margin];
  return [
    new Vector3(left, 0, back),
    new Vector3(right, 0, back),
    new Vector3(right, 0, front),
    new Vector3(left, 0, front),
  ].map((corner) => corner.applyMatrix4(place));
}

/** Whether some edge of `a` has all of `b` on its far side. */
const separates = (a: Footprint, b: Footprint) =>
  a.some((from, at) => {
    const to = a[(at + 1) % a.length];
    const [x, z] = [to.z - from.z, from.x - to.x];
    const side = (point: Vector3) => x * (point.x - from.x) + z * (point.z - from.z);
    const inner = side(a[(at + 2) % a.length]);
    return b.every((point) => side(point) * inner <= 0);
  });

export const overlap = (a: Footprint, b: Footprint) => !separates(a, b) && !separates(b, a);

/** Points all over it, its corners included. */
export function spread([a, b, c, d]: Footprint, steps: number): Vector3[] {
  const shares = Array.from({ length: steps + 1 }, (_, at) => at / steps);
  return shares.flatMap((across) => {
    const [back, front] = [a.clone().lerp(b, across), d.clone().lerp(c, across)];
    return shares.map((along) => back.clone().lerp(front, along));
  });
}
