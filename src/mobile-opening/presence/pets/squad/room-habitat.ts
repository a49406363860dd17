/** Makes of a room's meshes the habitat of its pets. */
import type { Box3, Mesh, Object3D } from "three";
import type { PetChoice } from "../../../../lib/game/pets/catalog/pet-catalog.ts";
import type {
  PetGeometryPreparation,
  PetGeometrySession,
} from "../../../../lib/game/pets/habitat/pet-geometry.ts";
import type { PetHabitatOptions } from "../../../../lib/game/pets/habitat/pet-habitat.ts";
import { createPetHabitat } from "../../../../lib/game/pets/pet-runtime.ts";
import { yieldPresenceFrame } from "../../../../lib/game/presence-frame.ts";
import { displayError } from "../../../../localization/display-errors.ts";
import {
  createSurfaceSupport,
  findHome,
  type GeometryObject,
  isOverPlan,
} from "../../../geometry/presence-geometry-runtime.ts";
import { createPresenceGeometryWorker } from "../../../geometry/presence-geometry-worker.ts";
import type { FurnitureItem } from "../../../room-model/resident-room.ts";
import { checkOwner, type RoomHabitat } from "../controller.ts";
import type { Owned } from "../pet-records.ts";

export interface RoomMeshes {
  root: Object3D;
  bounds: Box3;
  architecture: readonly Mesh[];
  furniture: readonly FurnitureItem[];
}

/** Pets stand on furniture too, so only the habitat's own rules tell what carries them. */
export function habitatOfRoom(
  { root, bounds, architecture, furniture }: RoomMeshes,
  choices: readonly PetChoice[],
  options?: PetHabitatOptions,
): RoomHabitat {
  const pieces = furniture.map(({ key, nodes, category }) => {
    const provenance = { source: "matched-manifest", verified: true, reference: key };
    return { id: `pet-${key}`, nodes, alone: true, category, provenance };
  });
  const objects: GeometryObject[] = [
    { kind: "architecture", nodes: architecture, alone: true, standable: true },
    ...[...pieces, { nodes: [root] }].map((piece) => ({
      ...piece,
      kind: "furniture" as const,
      standable: false,
    })),
  ];
  const { seatGeometry, batchQueries } = createSurfaceSupport(objects, bounds);
  const home = findHome(root, architecture).intersect(bounds);
  const boundary = (x: number, z: number, radius: number) => isOverPlan(home, { x, z }, radius);
  return {
    habitat: createPetHabitat(seatGeometry, pieces, boundary, choices, options),
    batch: batchQueries,
  };
}

/** One session of indexing for each signal, which ends with it. */
function createSessions(owner: Owned, ownerChanged: string, unsupported: () => Error) {
  const sessions = new Map<AbortSignal, PetGeometrySession>();
  const prepareGeometry: PetGeometryPreparation["prepareGeometry"] = async (meshKeys, request) => {
    const { geometry, signal } = request;
    const current = () => request.current() && owner.current();
    checkOwner({ signal, current }, ownerChanged);
    if (!geometry.beginPreparation) throw unsupported();
    let session = sessions.get(signal);
    if (!session) {
      const means = {
        yieldControl: yieldPresenceFrame,
        workerFactory: createPresenceGeometryWorker,
      };
      session = geometry.beginPreparation({ signal, current, ...means });
      sessions.set(signal, session);
      signal.addEventListener("abort", () => sessions.delete(signal));
    }
    await session.prepare(meshKeys);
  };
  return { ...owner, prepareGeometry };
}

/** `onSurfaces` hears of each mesh that was prepared for the scan, or of why one wasn't. */
export function prepareRoomHabitat(
  meshes: RoomMeshes,
  choices: readonly PetChoice[],
  owner: Owned,
  onSurfaces: (error?: unknown) => void,
): RoomHabitat {
  const noSurfaces = () => displayError("当前几何缺少宠物表面异步准备接口");
  const noPaths = () => new Error("当前几何缺少宠物路径异步准备接口");
  return habitatOfRoom(meshes, choices, {
    surfacePreparation: {
      ...createSessions(owner, "Pet surface owner changed", noSurfaces),
      onPrepared: () => onSurfaces(),
      onError: onSurfaces,
    },
    pathPreparation: createSessions(owner, "Pet path owner changed", noPaths),
  });
}
