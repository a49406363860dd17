import { Box3, type Mesh, Vector3 } from "three";

/** Hears a triangle as three offsets into world positions, in the winding that is shown. */
export type TriangleVisit = (points: Float32Array, a: number, b: number, c: number) => void;

export function meshBounds({ geometry, matrixWorld }: Mesh): Box3 {
  if (!geometry.boundingBox) geometry.computeBoundingBox();
  return new Box3().copy(geometry.boundingBox!).applyMatrix4(matrixWorld);
}

function worldPositions({ geometry, matrixWorld }: Mesh): Float32Array {
  const { position } = geometry.attributes;
  const points = new Float32Array(position.count * 3);
  const point = new Vector3();
  for (let vertex = 0; vertex < position.count; vertex += 1) {
    point.fromBufferAttribute(position, vertex).applyMatrix4(matrixWorld);
    points[vertex * 3] = point.x;
    points[vertex * 3 + 1] = point.y;
    points[vertex * 3 + 2] = point.z;
  }
  return points;
}

/** Visits the triangles of a mesh, shown or hidden, that reach between two heights. */
export function visitBand(mesh: Mesh, low: number, high: number, visit: TriangleVisit): void {
  const { index, attributes } = mesh.geometry;
  if (!attributes.position) return;
  const { min, max } = meshBounds(mesh);
  if (max.y < low || min.y > high) return;
  const points = worldPositions(mesh);
  const faces = index?.array;
  const corners = (index ?? attributes.position).count;
  const second = mesh.matrixWorld.determinant() < 0 ? 2 : 1;
  for (let first = 0; first + 2 < corners; first += 3) {
    const a = 3 * (faces ? faces[first] : first);
    const b = 3 * (faces ? faces[first + second] : first + second);
    const c = 3 * (faces ? faces[first + 3 - second] : first + 3 - second);
    const reaches =
      Math.max(points[a + 1], points[b + 1], points[c + 1]) >= low &&
      Math.min(points[a + 1], points[b + 1], points[c + 1]) <= high;
    if (reaches) visit(points, a, b, c);
  }
}
