import { inSteps, STEP_ITEMS } from "./steps.ts";
import { createTriangleOrder, type SortAxes, sortedBy } from "./triangle-order.ts";

/** The copied source of one mesh. It belongs to the build, which writes over `positions`. */
export interface GeometryIndexInput {
  /** x, y and z of every vertex in the mesh's own frame. */
  positions: Float64Array<ArrayBuffer>;
  /** Three vertex numbers a triangle; without it, vertices follow in threes. */
  faces?: Uint32Array<ArrayBuffer>;
  /** The mesh's world matrix, column by column. */
  matrix: ArrayLike<number>;
  /** Whether that matrix turns the mesh inside out. */
  mirrored: boolean;
  /** Whether the result brings the world positions along. */
  cacheVertices: boolean;
}

/** A tree of world boxes over the triangles of one mesh. Node 0 is the root. */
export interface GeometryIndexData {
  /** Triangle numbers; every leaf owns a run of them. */
  order: Uint32Array<ArrayBuffer>;
  /** Six numbers a node: the box's lowest corner, then its highest. */
  bounds: Float64Array<ArrayBuffer>;
  /** Four numbers a node: both children of an inner node, both ends of a leaf's run; -1 if unset. */
  links: Int32Array<ArrayBuffer>;
  /** How many nodes there are; the arrays have room for more. */
  used: number;
  /** x, y and z of every vertex. */
  worldVertices?: Float64Array<ArrayBuffer>;
}

export const LEAF_TRIANGLES = 24;

/** Room for the nodes of a tree: a node is only split into halves of at least twelve triangles. */
export const nodeCapacity = (triangles: number) => Math.max(3, Math.ceil(triangles / 6) + 3);

export const triangleCount = ({ faces, positions }: GeometryIndexInput) =>
  (faces ? faces.length : positions.length / 3) / 3;

/** Moves points from a mesh's own frame into the world, in place. */
function moveToWorld(positions: Float64Array, matrix: ArrayLike<number>) {
  const [m0, m1, m2, m3, m4, m5, m6, m7, m8, m9, m10, m11, m12, m13, m14, m15] = Array.from(matrix);
  return (from: number, to: number) => {
    for (let at = from * 3; at < to * 3; at += 3) {
      const x = positions[at];
      const y = positions[at + 1];
      const z = positions[at + 2];
      const w = 1 / (m3 * x + m7 * y + m11 * z + m15);
      // Adding 0 leaves no -0, which would make equal boxes differ in their bytes.
      positions[at] = (m0 * x + m4 * y + m8 * z + m12) * w + 0;
      positions[at + 1] = (m1 * x + m5 * y + m9 * z + m13) * w + 0;
      positions[at + 2] = (m2 * x + m6 * y + m10 * z + m14) * w + 0;
    }
  };
}

/** The box and the centre of every triangle, once `fill` went over all of them. */
function createTriangleList({ positions, faces, mirrored }: GeometryIndexInput, count: number) {
  const boxes = new Float64Array(count * 6);
  const centres = new Float32Array(count * 3);
  const [second, third] = mirrored ? [2, 1] : [1, 2];
  const vertex = (corner: number) => 3 * (faces ? faces[corner] : corner);
  function fill(from: number, to: number) {
    for (let triangle = from; triangle < to; triangle += 1) {
      const a = vertex(triangle * 3);
      const b = vertex(triangle * 3 + second);
      const c = vertex(triangle * 3 + third);
      for (let axis = 0; axis < 3; axis += 1) {
        const p = positions[a + axis];
        const q = positions[b + axis];
        const r = positions[c + axis];
        centres[triangle * 3 + axis] = (p + q + r) * (1 / 3);
        boxes[triangle * 6 + axis] = Math.min(p, q, r);
        boxes[triangle * 6 + axis + 3] = Math.max(p, q, r);
      }
    }
  }
  return { boxes, centres, fill };
}

function longestAxis(bounds: Float64Array, at: number): number {
  const x = bounds[at + 3] - bounds[at];
  const y = bounds[at + 4] - bounds[at + 1];
  const z = bounds[at + 5] - bounds[at + 2];
  if (z > x && z > y) return 2;
  return y > x ? 1 : 0;
}

/** A node that is still to be made. */
interface PendingNode {
  start: number;
  end: number;
  axes: SortAxes;
  /** Where `links` is to name it; -1 for the root. */
  link: number;
}

/**
 * Builds a mesh's tree in short steps. A node with more than `LEAF_TRIANGLES` is sorted by the
 * centres on its longest axis and cut in the middle; nodes are numbered depth first. Whoever runs
 * the steps, and however fast, gets the same bytes.
 */
export function* geometryIndexBuild(input: GeometryIndexInput): Generator<void, GeometryIndexData> {
  const { positions, matrix, cacheVertices } = input;
  const triangles = triangleCount(input);
  const bounds = new Float64Array(nodeCapacity(triangles) * 6);
  const links = new Int32Array(nodeCapacity(triangles) * 4).fill(-1);
  yield* inSteps(0, positions.length / 3, moveToWorld(positions, matrix));
  const { boxes, centres, fill } = createTriangleList(input, triangles);
  yield* inSteps(0, triangles, fill);
  const { order, sort, divide } = createTriangleOrder(centres);

  let used = 0;
  let sinceRest = 0;

  function enclose(from: number, to: number) {
    const at = (used - 1) * 6;
    let minX = bounds[at];
    let minY = bounds[at + 1];
    let minZ = bounds[at + 2];
    let maxX = bounds[at + 3];
    let maxY = bounds[at + 4];
    let maxZ = bounds[at + 5];
    for (let place = from; place < to; place += 1) {
      const box = order[place] * 6;
      if (boxes[box] < minX) minX = boxes[box];
      if (boxes[box + 1] < minY) minY = boxes[box + 1];
      if (boxes[box + 2] < minZ) minZ = boxes[box + 2];
      if (boxes[box + 3] > maxX) maxX = boxes[box + 3];
      if (boxes[box + 4] > maxY) maxY = boxes[box + 4];
      if (boxes[box + 5] > maxZ) maxZ = boxes[box + 5];
    }
    bounds[at] = minX;
    bounds[at + 1] = minY;
    bounds[at + 2] = minZ;
    bounds[at + 3] = maxX;
    bounds[at + 4] = maxY;
    bounds[at + 5] = maxZ;
  }

  const pending: PendingNode[] = [];
  if (triangles) pending.push({ start: 0, end: triangles, axes: [], link: -1 });
  for (let run = pending.pop(); run; run = pending.pop()) {
    const { start, end, axes, link } = run;
    const node = used++;
    if (link >= 0) links[link] = node;
    bounds.fill(Number.POSITIVE_INFINITY, node * 6, node * 6 + 3);
    bounds.fill(Number.NEGATIVE_INFINITY, node * 6 + 3, node * 6 + 6);
    yield* inSteps(start, end, enclose);
    sinceRest += end - start;
    if (sinceRest > STEP_ITEMS) {
      sinceRest = 0;
      yield;
    }
    if (end - start <= LEAF_TRIANGLES) {
      if (axes.length) sort(start, end, axes);
      links[node * 4 + 2] = start;
      links[node * 4 + 3] = end;
      continue;
    }
    const axis = longestAxis(bounds, node * 6);
    const sorted = sortedBy(axis, axes);
    const middle = (start + end) >>> 1;
    const extent = [bounds[node * 6 + axis], bounds[node * 6 + axis + 3]] as const;
    yield* divide({ start, end, axes: sorted }, middle, ...extent);
    pending.push(
      { start: middle, end, axes: sorted, link: node * 4 + 1 },
      { start, end: middle, axes: sorted, link: node * 4 },
    );
  }
  return { order, bounds, links, used, ...(cacheVertices && { worldVertices: positions }) };
}
