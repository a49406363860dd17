import type { Box3, Object3D, Vector3 } from "three";
import { yieldTask } from "../../lib/yielding.ts";
import {
  architectureMeshes,
  createSurfaceSupport,
  findArchitectureFloor,
} from "../geometry/presence-geometry-runtime.ts";
import { standingColumn } from "../room-model/column-preparer.ts";
import { createFloorFootstepResolver } from "../room-model/footstep-surfaces.ts";
import { roomGeometryObjects } from "../room-model/geometry-objects.ts";
import type { RoomSemantics } from "../room-model/resident-room.ts";
import {
  geometryRootOf,
  type RoomBuildOptions,
  type RoomContext,
} from "../room-model/room-context.ts";
import { collectFurniture } from "../room-model/room-furniture.ts";
import { takeSemantics } from "../room-model/room-semantics.ts";
import { pinRoom } from "./room-owner.ts";
import { LEGACY_PROFILE } from "./sidecar/legacy-navigation-identity.ts";

export interface GroundOptions extends RoomBuildOptions {
  yieldFn?(): unknown;
}

/** A room's live geometry as all graphs see it: only the building is stood on. */
export function surveyRoom(
  root: Object3D,
  bounds: Box3,
  semantics: RoomSemantics,
  { movedInstances }: RoomContext,
) {
  const furniture = collectFurniture(root, semantics, { movedInstances });
  const architecture = architectureMeshes(root);
  const support = createSurfaceSupport(roomGeometryObjects(root, architecture, furniture), bounds, {
    maxSideContactDepth: LEGACY_PROFILE.maxSideContactDepth,
  });
  /** What every room on this ground tells alike. */
  const members = {
    legacy: true,
    movementPolicy: "walk",
    geometryRoot: root,
    actionGeometry: support.seatGeometry,
    semantics,
    semanticsStatus: "ready",
    triangles: support.triangles,
    footstepSurfaceAt: createFloorFootstepResolver(architecture, furniture),
  } as const;
  return { furniture, architecture, support, members };
}

/** The same with its triangles indexed: those around the given standing points, or else all. */
export async function indexRoom(
  context: RoomContext,
  options: GroundOptions,
  around?: readonly Vector3[],
) {
  const { signal, yieldFn = yieldTask } = options;
  const root = geometryRootOf(context);
  const bounds = context.bounds?.clone();
  if (!root || !bounds) throw new Error("navigation-artifact-context-invalid");
  const { check, isCurrent: current } = pinRoom(context, root, options);
  const semantics = await takeSemantics(context, options);
  check();
  const ground = surveyRoom(root, bounds, semantics, context);
  const floorY = findArchitectureFloor(root, ground.architecture).y;
  const geometry = ground.support.seatGeometry;
  const columns = around?.map(({ x, z }) => standingColumn(x, z, bounds.min.y, floorY));
  const meshKeys = geometry
    .meshDescriptors()
    .filter(({ bounds: box }) => columns?.some((column) => column.intersectsBox(box)) ?? true)
    .map(({ meshKey }) => meshKey);
  await geometry.prepare({ meshKeys, signal, current, yieldControl: () => yieldFn() });
  check();
  return { ...ground, root, bounds, floorY, current, check, yieldFn };
}
