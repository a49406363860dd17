import type { Box3, Mesh, Object3D } from "three";
import { attributeVersion } from "../../../lib/attribute-version.ts";
import type { Triple } from "../../../lib/numbers.ts";
import { bakedGeometry, isRoomProp } from "../../geometry/room-meshes.ts";
import { toTriple } from "../graph/polylines.ts";
import { isSameData } from "./canonical-json.ts";

export interface StoredBounds {
  min: Triple;
  max: Triple;
}

export type GeometryLayoutRow = ReturnType<typeof layoutRow>;

/** The geometry on which a sidecar was proved. */
export interface ProvedGeometry {
  bounds: StoredBounds;
  geometryLayout: GeometryLayoutRow[];
}

export const storedBounds = ({ min, max }: Box3): StoredBounds => ({
  min: toTriple(min),
  max: toTriple(max),
});

function layoutRow(mesh: Mesh, path: number[]) {
  const { material, matrixWorld } = mesh;
  const { attributes, index, groups, drawRange } = bakedGeometry(mesh);
  if (!attributes.position) throw new Error("legacy-navigation-artifact-mesh-position-missing");
  const { start, count } = drawRange;
  return {
    path,
    matrix: [...matrixWorld.elements],
    positions: attributes.position.count,
    indices: index?.count ?? null,
    positionVersion: attributeVersion(attributes.position),
    indexVersion: index?.version ?? null,
    groups: groups.map((group) => ({ ...group })),
    drawRange: { start, count: Number.isFinite(count) ? count : null },
    sides: [material].flat().flatMap((one) => (one ? [one.side] : [])),
  };
}

/** A row for each mesh, depth first; `path` has the child indices that lead to it. */
export function geometryLayout(root: Object3D): GeometryLayoutRow[] {
  root.updateWorldMatrix(true, true);
  const rowsOf = (node: Object3D, path: number[]): GeometryLayoutRow[] => [
    ...((node as Mesh).isMesh ? [layoutRow(node as Mesh, path)] : []),
    ...node.children
      .filter((child) => !isRoomProp(child))
      .flatMap((child, at) => rowsOf(child, [...path, at])),
  ];
  return rowsOf(root, []);
}

export const provedGeometry = (root: Object3D, bounds: Box3): ProvedGeometry => ({
  bounds: storedBounds(bounds),
  geometryLayout: geometryLayout(root),
});

export const wasProvedOn = (sidecar: ProvedGeometry, root: Object3D, bounds: Box3) =>
  isSameData(sidecar.bounds, storedBounds(bounds)) &&
  isSameData(sidecar.geometryLayout, geometryLayout(root));
