import { Triangle, Vector3 } from "three";

/** Three corners and the height of the unit normal, in world coordinates. */
const ROW = 10;

/** What one triangle takes up. */
export const LAID_OUT_BYTES = ROW * Float64Array.BYTES_PER_ELEMENT;

/**
 * Triangles copied in the order in which an index keeps them. A line that falls straight down so
 * finds its meetings up to three times as fast as through the mesh's own vertices, where they are dense.
 */
export function layOutTriangles(
  order: Uint32Array,
  read: (face: number, out: Triangle) => Triangle,
): Float64Array {
  const rows = new Float64Array(order.length * ROW);
  const triangle = new Triangle();
  const normal = new Vector3();
  order.forEach((face, place) => {
    const { a, b, c } = read(face, triangle);
    rows.set([...a, ...b, ...c, triangle.getNormal(normal).y], place * ROW);
  });
  return rows;
}

/**
 * Visits a run's triangles under a point that look up steeply enough. This is `WorldTriangles.meet`
 * for a ray along -y, with the same results to the bit.
 */
export function visitBelow(
  rows: Float64Array,
  first: number,
  end: number,
  { x, y, z }: Vector3,
  minNormalY: number,
  visit: (place: number, distance: number, normalY: number) => void,
): void {
  for (let at = first * ROW; at < end * ROW; at += ROW) {
    if (rows[at + 9] < minNormalY) continue;
    const ax = rows[at] - x;
    const bx = rows[at + 3] - x;
    const cx = rows[at + 6] - x;
    if (ax > 0 ? bx > 0 && cx > 0 : ax < 0 && bx < 0 && cx < 0) continue;
    const az = rows[at + 2] - z;
    const bz = rows[at + 5] - z;
    const cz = rows[at + 8] - z;
    const u = cx * bz - cz * bx;
    const v = ax * cz - az * cx;
    const w = bx * az - bz * ax;
    if ((u < 0 || v < 0 || w < 0) && (u > 0 || v > 0 || w > 0)) continue;
    const sum = u + v + w;
    const rise = u * (rows[at + 1] - y) + v * (rows[at + 4] - y) + w * (rows[at + 7] - y);
    const distance = -rise / sum;
    if (sum !== 0 && distance >= 0) visit(at / ROW, distance, rows[at + 9]);
  }
}
