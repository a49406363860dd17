import type { Box3, Mesh, Object3D } from "three";
import {
  createSurfaceSupport,
  type GeometryObject,
} from "../geometry/presence-geometry-runtime.ts";
import { roomMeshes } from "../geometry/room-meshes.ts";
import type { FurnitureItem } from "./resident-room.ts";

/** All meshes of a room under the ids that hits report: "floor", a furniture key, or "unknown". */
export function roomGeometryObjects(
  root: Object3D,
  architecture: readonly Mesh[],
  furniture: readonly FurnitureItem[],
): GeometryObject[] {
  const known = new Set<Object3D>([...architecture, ...furniture.flatMap(({ nodes }) => nodes)]);
  const rest = roomMeshes(root).filter((mesh) => !known.has(mesh));
  return [
    { id: "floor", kind: "architecture", nodes: architecture, alone: true, standable: true },
    ...[...furniture, { key: "unknown", nodes: rest }].map(
      ({ key, nodes }): GeometryObject => ({
        id: key,
        kind: "furniture",
        nodes,
        alone: true,
        standable: false,
      }),
    ),
  ];
}

/** What hits report where furniture isn't told apart. */
export const ALL_FURNITURE = "objects";

/** Where a body stands in a room whose furniture needn't be told apart. */
export const createRoomSupport = (root: Object3D, architecture: readonly Mesh[], bounds: Box3) =>
  createSurfaceSupport(
    [
      { id: "floor", kind: "architecture", nodes: architecture, alone: true, standable: true },
      { id: ALL_FURNITURE, kind: "furniture", nodes: [root], standable: false },
    ],
    bounds,
  );
