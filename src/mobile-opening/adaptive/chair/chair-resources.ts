/** Takes the loose chair out of a loaded room. */
import type { Mesh, Object3D } from "three";
import { sha256Hex } from "../../../lib/digest.ts";
import { CATEGORY } from "../../body/furniture-categories.ts";
import { roomMeshes } from "../../geometry/room-meshes.ts";
import type { FurnitureItem } from "../../room-model/resident-room.ts";
import type { RoomBuildOptions, RoomContext } from "../../room-model/room-context.ts";
import { collectFurniture } from "../../room-model/room-furniture.ts";
import { readRoomSemantics } from "../../room-model/room-semantics.ts";
import { CAFE_CHAIR16, type ChairProof } from "./chair-port.ts";
import { worldVertices } from "./chair-space.ts";

export interface ChairResources {
  /** The chair that is shown, and all other meshes of the room. */
  chair: FurnitureItem;
  background: Mesh[];
  /** A copy of the room that shares its geometries, and the chair's meshes in there. */
  geometryRoot: Object3D;
  copies: Mesh[];
  proof: ChairProof;
}

function digestOf(meshes: readonly Mesh[]): Promise<string> {
  const numbers = meshes.flatMap(worldVertices).flatMap((point) => point.toArray());
  return sha256Hex(Float32Array.from(numbers).buffer);
}

/** Null unless the room's catalogue has a chair under the loose chair's key, where it stands. */
export async function loadChair16Resources(
  context: RoomContext,
  { signal, reader }: Pick<RoomBuildOptions, "signal" | "reader"> = {},
): Promise<ChairResources | null> {
  const { root } = context;
  if (!root) return null;
  const semantics = await readRoomSemantics(context, signal, { reader });
  const chairIn = (room: Object3D) =>
    collectFurniture(room, semantics).find(({ key }) => key === CAFE_CHAIR16.key);
  const chair = chairIn(root);
  if (chair?.category !== CATEGORY.chair) return null;
  const background = roomMeshes(root).filter((mesh) => !chair.nodes.includes(mesh));
  const geometryRoot = root.clone();
  const copies = chairIn(geometryRoot)!.nodes;
  const backgroundSha256 = await digestOf(background);
  signal?.throwIfAborted();
  const proof = { status: "verified", backgroundSha256, excludedInstance: chair.key };
  return { chair, background, geometryRoot, copies, proof: Object.freeze(proof) };
}
