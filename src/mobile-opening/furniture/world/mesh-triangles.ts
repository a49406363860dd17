import { type Matrix4, type Mesh, Triangle } from "three";

export function triangleCount({ geometry }: Mesh): number {
  return Math.floor(((geometry.index ?? geometry.attributes.position)?.count ?? 0) / 3);
}

export function readTriangle({ geometry }: Mesh, face: number, frame: Matrix4, out: Triangle) {
  const { index, attributes } = geometry;
  [out.a, out.b, out.c].forEach((corner, offset) => {
    const element = 3 * face + offset;
    corner.fromBufferAttribute(attributes.position, index?.getX(element) ?? element);
    corner.applyMatrix4(frame);
  });
  return out;
}

/** The mesh's triangles, taken through `frame`. The triangle is reused from call to call. */
export function visitTriangles(mesh: Mesh, frame: Matrix4, visit: (triangle: Triangle) => void) {
  const triangle = new Triangle();
  const count = triangleCount(mesh);
  for (let face = 0; face < count; face += 1) visit(readTriangle(mesh, face, frame, triangle));
}
