import { type Box3, type Mesh, Triangle } from "three";
import {
  createGeometryQueries,
  type GeometryQueries,
} from "../../geometry/presence-geometry-runtime.ts";

/** As much of a piece of furniture as it takes to measure it. */
export interface Piece {
  nodes: readonly Mesh[];
  bounds: Box3;
}

const known = new WeakMap<Mesh, { nodes: Mesh[]; queries: GeometryQueries }>();

/** Queries over one piece's own triangles. They follow its moves and last as long as its meshes. */
export function pieceGeometry(nodes: readonly Mesh[]): GeometryQueries {
  const kept = known.get(nodes[0]);
  if (kept?.nodes.length === nodes.length && kept.nodes.every((mesh, at) => mesh === nodes[at])) {
    return kept.queries;
  }
  const own = [...nodes];
  const queries = createGeometryQueries([{ kind: "furniture", nodes: own, standable: false }]);
  if (own.length) known.set(own[0], { nodes: own, queries });
  return queries;
}

/** At most `perMesh` evenly spread triangles of each mesh, in the world. The triangle is reused. */
export function* sampledTriangles(nodes: readonly Mesh[], perMesh: number): Iterable<Triangle> {
  const triangle = new Triangle();
  for (const mesh of nodes) {
    const { index, attributes } = mesh.geometry;
    if (!attributes.position) continue;
    mesh.updateWorldMatrix(true, false);
    const { a, b, c } = triangle;
    const corners = mesh.matrixWorld.determinant() < 0 ? [a, c, b] : [a, b, c];
    const faces = Math.floor((index ?? attributes.position).count / 3);
    const stride = Math.max(1, Math.ceil(faces / perMesh));
    for (let face = 0; face < faces; face += stride) {
      for (let corner = 0; corner < 3; corner += 1) {
        const entry = 3 * face + corner;
        corners[corner]
          .fromBufferAttribute(attributes.position, index?.getX(entry) ?? entry)
          .applyMatrix4(mesh.matrixWorld);
      }
      yield triangle;
    }
  }
}
