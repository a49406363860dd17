/** What lies in a home, triangle by triangle. Slow and obvious: the engine's own tests are neither. */
import { Box3, type Mesh, type Object3D, Ray, Triangle, Vector3 } from "three";

export interface Solid {
  /** A piece's key, or "building". */
  owner: string;
  box: Box3;
  triangles: readonly Triangle[];
}

function trianglesOf({ geometry, matrixWorld }: Mesh): Triangle[] {
  const { position } = geometry.attributes;
  const corner = (at: number) => {
    const vertex = geometry.index ? geometry.index.getX(at) : at;
    return new Vector3().fromBufferAttribute(position, vertex).applyMatrix4(matrixWorld);
  };
  const count = (geometry.index ?? position).count / 3;
  return Array.from({ length: count }, (_, at) => {
    return new Triangle(corner(3 * at), corner(3 * at + 1), corner(3 * at + 2));
  });
}

export const solidsOf = (root: Object3D, ownerOf: (mesh: Object3D) => string): Solid[] =>
  (root.getObjectsByProperty("isMesh", true) as Mesh[]).map((mesh) => ({
    owner: ownerOf(mesh),
    box: new Box3().setFromObject(mesh),
    triangles: trianglesOf(mesh),
  }));

export interface Crossing {
  owner: string;
  /** From the segment's start. */
  distance: number;
  point: Vector3;
}

/** The first thing that a straight line between two points runs through. */
export function firstCrossing(solids: readonly Solid[], from: Vector3, to: Vector3) {
  const length = from.distanceTo(to);
  const ray = new Ray(from, to.clone().sub(from).normalize());
  const path = new Box3().setFromPoints([from, to]).expandByScalar(1e-4);
  const hit = new Vector3();
  let first: Crossing | undefined;
  for (const { owner, box, triangles } of solids) {
    if (!box.intersectsBox(path)) continue;
    for (const { a, b, c } of triangles) {
      if (!ray.intersectTriangle(a, b, c, false, hit)) continue;
      const distance = hit.distanceTo(from);
      if (distance <= length && distance < (first?.distance ?? Infinity))
        first = { owner, distance, point: hit.clone() };
    }
  }
  return first;
}
