import { clamp, type Field, normalAt } from "./fields.ts";
import type { Point } from "./rig.ts";

export interface Surface {
  points: Point[];
  normals: Point[];
  /** Three points a triangle, anticlockwise from outside. */
  indices: number[];
}

/** Cells along each side of the cube around the origin that is searched. */
const SPAN = 2048;
/** Grid points are numbered x + y × SPAN + z × SPAN². */
const STRIDES = [1, SPAN, SPAN * SPAN] as const;
const CORNERS = [0, 1, 2, 3, 4, 5, 6, 7].map(
  (corner) => [corner & 1, (corner >> 1) & 1, corner >> 2] as const,
);
/** How much faster than the true distance a field may grow. */
const STEEPNESS = 1.6;
/** No figure reaches further from the origin, in metres. */
const REACH = 2;

/**
 * Meshes a shape with one vertex in every cell that its surface crosses. The grid is halved again
 * and again only near the surface, so a shape needs no bounds and costs by its area.
 */
export function meshSurface(shape: Field, cell: number): Surface {
  const metres = (index: number) => (index - SPAN / 2 + 0.37) * cell;
  const surface: Surface = { points: [], normals: [], indices: [] };
  /** By a cell's number: its vertex, and one bit for each corner that lies inside. */
  const cells = new Map<number, { vertex: number; inside: number }>();
  const values = new Float64Array(27);
  const corners = new Float64Array(8);

  /** Two cells along each side, which share their 27 corners. */
  const meshBlock = (i: number, j: number, k: number) => {
    for (let at = 0; at < 27; at++) {
      const [a, b, c] = [at % 3, Math.floor(at / 3) % 3, Math.floor(at / 9)];
      values[at] = shape(metres(i + a), metres(j + b), metres(k + c));
    }
    for (const [a, b, c] of CORNERS) {
      let inside = 0;
      CORNERS.forEach(([u, v, w], corner) => {
        corners[corner] = values[a + u + 3 * (b + v) + 9 * (c + w)]!;
        if (corners[corner]! < 0) inside |= 1 << corner;
      });
      if (inside === 0 || inside === 255) continue;
      const [u, v, w] = meanCrossing(corners);
      const number = i + a + (j + b) * STRIDES[1] + (k + c) * STRIDES[2];
      cells.set(number, { vertex: surface.points.length, inside });
      addVertex(surface, shape, [metres(i + a + u), metres(j + b + v), metres(k + c + w)], cell);
    }
  };

  const search = (i: number, j: number, k: number, size: number) => {
    const half = size / 2;
    const [x, y, z] = [metres(i + half), metres(j + half), metres(k + half)];
    if (Math.max(Math.abs(x), Math.abs(y), Math.abs(z)) - half * cell > REACH) return;
    if (Math.abs(shape(x, y, z)) > STEEPNESS * Math.sqrt(3) * half * cell) return;
    if (size === 2) return meshBlock(i, j, k);
    for (const [a, b, c] of CORNERS) search(i + a * half, j + b * half, k + c * half, half);
  };

  search(0, 0, 0, SPAN);
  surface.indices = joinCells(cells);
  return surface;
}

/** The mean of the places, within a unit cell, where its edges pass through the surface. */
function meanCrossing(corners: Float64Array): Point {
  const sum: [number, number, number] = [0, 0, 0];
  let count = 0;
  CORNERS.forEach((from, corner) => {
    for (let axis = 0; axis < 3; axis++) {
      const [near, far] = [corners[corner]!, corners[corner | (1 << axis)]!];
      if (near < 0 === far < 0) continue;
      count++;
      for (let other = 0; other < 3; other++) sum[other]! += from[other]!;
      sum[axis]! += near / (near - far);
    }
  });
  return [sum[0] / count, sum[1] / count, sum[2] / count];
}

function addVertex(surface: Surface, shape: Field, near: Point, cell: number) {
  const normal = normalAt(shape, near, 0.6 * cell);
  const off = clamp(shape(...near), -cell / 2, cell / 2);
  surface.points.push([
    near[0] - normal[0] * off,
    near[1] - normal[1] * off,
    near[2] - normal[2] * off,
  ]);
  surface.normals.push(normal);
}

/** Two triangles between the four cells around every grid edge that crosses the surface. */
function joinCells(cells: Map<number, { vertex: number; inside: number }>): number[] {
  const indices: number[] = [];
  for (const [number, { inside }] of cells) {
    for (let axis = 0; axis < 3; axis++) {
      if ((inside & 1) === ((inside >> (1 << axis)) & 1)) continue;
      const [u, v] = [STRIDES[(axis + 1) % 3]!, STRIDES[(axis + 2) % 3]!];
      const quad = [0, u, u + v, v].map((back) => cells.get(number - back)?.vertex);
      if (quad.includes(undefined)) continue;
      const [a, b, c, d] = (inside & 1 ? quad : quad.reverse()) as number[];
      indices.push(a!, b!, c!, a!, c!, d!);
    }
  }
  return indices;
}
