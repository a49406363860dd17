import { type BoxTree, buildBoxTree } from "./box-tree-build.ts";
import { inSteps } from "./steps.ts";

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

/** Measures triangles: their boxes, two corners each, and their centres. */
function measureTriangles(
  { positions, faces, mirrored }: GeometryIndexInput,
  boxes: Float64Array,
  centres: Float32Array,
) {
  const [second, third] = mirrored ? [2, 1] : [1, 2];
  const vertex = (corner: number) => 3 * (faces ? faces[corner] : corner);
  return (from: number, to: number) => {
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
  };
}

/**
 * Builds the index of one mesh in short steps. Whoever runs them, and however fast, gets the same
 * bytes.
 */
export function* geometryIndexBuild(input: GeometryIndexInput): Generator<void, GeometryIndexData> {
  const { positions, matrix, cacheVertices } = input;
  const triangles = triangleCount(input);
  yield* inSteps(0, positions.length / 3, moveToWorld(positions, matrix));
  const boxes = new Float64Array(triangles * 6);
  const centres = new Float32Array(triangles * 3);
  yield* inSteps(0, triangles, measureTriangles(input, boxes, centres));
  const tree: GeometryIndexData = yield* buildBoxTree(boxes, centres);
  if (cacheVertices) tree.worldVertices = positions;
  return tree;
}
