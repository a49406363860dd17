import { type Box3, type Mesh, Triangle } from "three";
import { readTriangle, triangleCount } from "../../geometry/mesh-triangles.ts";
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

/** At most `perMesh` evenly spread triangles of each mesh, as it is shown. The triangle is reused. */
export function* sampledTriangles(nodes: readonly Mesh[], perMesh: number): Iterable<Triangle> {
  const stored = new Triangle();
  const mirrored = new Triangle(stored.a, stored.c, stored.b);
  for (const mesh of nodes) {
    mesh.updateWorldMatrix(true, false);
    const shown = mesh.matrixWorld.determinant() < 0 ? mirrored : stored;
    const count = triangleCount(mesh);
    const stride = Math.max(1, Math.ceil(count / perMesh));
    for (let face = 0; face < count; face += stride) {
      readTriangle(mesh, face, mesh.matrixWorld, stored);
      yield shown;
    }
  }
}
