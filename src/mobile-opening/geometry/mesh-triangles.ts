import { type Matrix4, type Mesh, Triangle } from "three";

export function triangleCount({ geometry }: Mesh): number {
  return Math.floor(((geometry.index ?? geometry.attributes.position)?.count ?? 0) / 3);
}

/** Reads one stored triangle through `frame`. A mirroring frame turns its winding round. */
export function readTriangle({ geometry }: Mesh, face: number, frame: Matrix4, out: Triangle) {
  const { index, attributes } = geometry;
  const { position } = attributes;
  const [a, b, c] = [3 * face, 3 * face + 1, 3 * face + 2];
  out.a.fromBufferAttribute(position, index?.getX(a) ?? a).applyMatrix4(frame);
  out.b.fromBufferAttribute(position, index?.getX(b) ?? b).applyMatrix4(frame);
  out.c.fromBufferAttribute(position, index?.getX(c) ?? c).applyMatrix4(frame);
  return out;
}

/** The mesh's triangles, taken through `frame`. The triangle is reused from call to call. */
export function visitTriangles(mesh: Mesh, frame: Matrix4, visit: (triangle: Triangle) => void) {
  const triangle = new Triangle();
  const count = triangleCount(mesh);
  for (let face = 0; face < count; face += 1) visit(readTriangle(mesh, face, frame, triangle));
}
