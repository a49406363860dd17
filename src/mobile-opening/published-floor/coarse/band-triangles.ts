import { Box3, type Mesh, Triangle, Vector3 } from "three";
import { inSteps } from "../../geometry/presence-geometry-runtime.ts";

/** Hears a triangle as three offsets into world positions, in the winding that is shown. */
export type TriangleVisit = (points: Float32Array, a: number, b: number, c: number) => void;

export function meshBounds({ geometry, matrixWorld }: Mesh): Box3 {
  if (!geometry.boundingBox) geometry.computeBoundingBox();
  return new Box3().copy(geometry.boundingBox!).applyMatrix4(matrixWorld);
}

function* worldPositions({ geometry, matrixWorld }: Mesh): Generator<void, Float32Array> {
  const { position } = geometry.attributes;
  const points = new Float32Array(position.count * 3);
  const point = new Vector3();
  yield* inSteps(0, position.count, (from, to) => {
    for (let vertex = from; vertex < to; vertex += 1) {
      point.fromBufferAttribute(position, vertex).applyMatrix4(matrixWorld);
      points[vertex * 3] = point.x;
      points[vertex * 3 + 1] = point.y;
      points[vertex * 3 + 2] = point.z;
    }
  });
  return points;
}

const cornerCount = ({ geometry: { index, attributes } }: Mesh): number =>
  (index ?? attributes.position).count;

/** Visits the triangles of a mesh, shown or hidden, that reach between two heights, in short steps. */
export function* visitBand(
  mesh: Mesh,
  low: number,
  high: number,
  visit: TriangleVisit,
): Generator<void> {
  const { index, attributes } = mesh.geometry;
  if (!attributes.position) return;
  const { min, max } = meshBounds(mesh);
  if (max.y < low || min.y > high) return;
  const points = yield* worldPositions(mesh);
  const faces = index?.array;
  const second = mesh.matrixWorld.determinant() < 0 ? 2 : 1;
  yield* inSteps(0, Math.floor(cornerCount(mesh) / 3), (from, to) => {
    for (let first = from * 3; first < to * 3; first += 3) {
      const a = 3 * (faces ? faces[first] : first);
      const b = 3 * (faces ? faces[first + second] : first + second);
      const c = 3 * (faces ? faces[first + 3 - second] : first + 3 - second);
      const reaches =
        Math.max(points[a + 1], points[b + 1], points[c + 1]) >= low &&
        Math.min(points[a + 1], points[b + 1], points[c + 1]) <= high;
      if (reaches) visit(points, a, b, c);
    }
  });
}

/** Triangles in the world, nine coordinates each: a heavy floor as objects takes seconds to collect. */
export type Faces = Float32Array;

/** The least upward part of a level face's normal. */
const LEVEL = 0.95;

/** Collects all level faces of some meshes between two heights, in short steps. */
export function* findLevelFaces(
  meshes: readonly Mesh[],
  low: number,
  high: number,
): Generator<void, Faces> {
  const most = meshes.reduce((sum, mesh) => sum + cornerCount(mesh), 0);
  const faces = new Float32Array(3 * most);
  let size = 0;
  const face = new Triangle();
  const normal = new Vector3();
  for (const mesh of meshes) {
    yield* visitBand(mesh, low, high, (points, a, b, c) => {
      face.a.fromArray(points, a);
      face.b.fromArray(points, b);
      face.c.fromArray(points, c);
      if (!(face.getNormal(normal).y >= LEVEL)) return;
      face.a.toArray(faces, size);
      face.b.toArray(faces, size + 3);
      face.c.toArray(faces, size + 6);
      size += 9;
    });
    yield;
  }
  return faces.slice(0, size);
}

/** The triangle is reused. */
export function* trianglesOf(faces: Faces): Iterable<Triangle> {
  const triangle = new Triangle();
  for (let face = 0; face < faces.length; face += 9) {
    triangle.a.fromArray(faces, face);
    triangle.b.fromArray(faces, face + 3);
    triangle.c.fromArray(faces, face + 6);
    yield triangle;
  }
}
