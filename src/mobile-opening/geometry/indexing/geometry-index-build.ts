import { inSteps } from "../../../lib/steps.ts";
import { type BoxTree, buildBoxTree, type ItemBoxes } from "./box-tree-build.ts";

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

/** A tree over the triangles of one mesh. */
export interface GeometryIndexData extends BoxTree {
  /** x, y and z of every vertex. */
  worldVertices?: Float64Array<ArrayBuffer>;
}

/** Corners left over at the end make no triangle. */
export const triangleCount = ({ faces, positions }: GeometryIndexInput) =>
  Math.floor((faces ? faces.length : positions.length / 3) / 3);

/**
 * Moves points from a mesh's own frame into the world, in place. Tells whether single precision would
 * do for them, as it does for meshes that already stand there.
 */
function createMove(positions: Float64Array, matrix: ArrayLike<number>) {
  const [m0, m1, m2, m3, m4, m5, m6, m7, m8, m9, m10, m11, m12, m13, m14, m15] = Array.from(matrix);
  const result = { isSingle: true };
  function move(from: number, to: number) {
    let isSingle = true;
    for (let at = from * 3; at < to * 3; at += 3) {
      const x = positions[at];
      const y = positions[at + 1];
      const z = positions[at + 2];
      const w = 1 / (m3 * x + m7 * y + m11 * z + m15);
      // Adding 0 leaves no -0, which would make equal boxes differ in their bytes.
      const worldX = (m0 * x + m4 * y + m8 * z + m12) * w + 0;
      const worldY = (m1 * x + m5 * y + m9 * z + m13) * w + 0;
      const worldZ = (m2 * x + m6 * y + m10 * z + m14) * w + 0;
      positions[at] = worldX;
      positions[at + 1] = worldY;
      positions[at + 2] = worldZ;
      isSingle &&=
        Math.fround(worldX) === worldX &&
        Math.fround(worldY) === worldY &&
        Math.fround(worldZ) === worldZ;
    }
    result.isSingle &&= isSingle;
  }
  return { move, result };
}

/** Measures some triangles: their boxes, two corners each, and their centres. */
function measureTriangles(
  { positions, faces, mirrored }: GeometryIndexInput,
  boxes: ItemBoxes,
  centres: Float32Array,
  from: number,
  to: number,
): void {
  const triangles = centres.length / 3;
  const toSecond = mirrored ? 2 : 1;
  const toThird = 3 - toSecond;
  for (let triangle = from; triangle < to; triangle += 1) {
    const first = triangle * 3;
    const a = 3 * (faces ? faces[first] : first);
    const b = 3 * (faces ? faces[first + toSecond] : first + toSecond);
    const c = 3 * (faces ? faces[first + toThird] : first + toThird);
    for (let axis = 0; axis < 3; axis += 1) {
      const p = positions[a + axis];
      const q = positions[b + axis];
      const r = positions[c + axis];
      centres[axis * triangles + triangle] = (p + q + r) * (1 / 3);
      boxes[triangle * 6 + axis] = Math.min(p, q, r);
      boxes[triangle * 6 + axis + 3] = Math.max(p, q, r);
    }
  }
}

/**
 * Builds the index of one mesh in short steps. Whoever runs them, and however fast, gets the same
 * bytes.
 */
export function* geometryIndexBuild(input: GeometryIndexInput): Generator<void, GeometryIndexData> {
  const { positions, matrix, cacheVertices } = input;
  const triangles = triangleCount(input);
  const { move, result } = createMove(positions, matrix);
  yield* inSteps(0, positions.length / 3, move);
  const boxes = result.isSingle ? new Float32Array(triangles * 6) : new Float64Array(triangles * 6);
  const centres = new Float32Array(triangles * 3);
  yield* inSteps(0, triangles, (from, to) => measureTriangles(input, boxes, centres, from, to));
  const tree: GeometryIndexData = yield* buildBoxTree(boxes, centres);
  if (cacheVertices) tree.worldVertices = positions;
  return tree;
}
