import type { Mesh } from "three";
import { modelDigest } from "../../../lib/model-digest.ts";
import {
  bindLoadedRoomIdentity,
  captureLoadedRoomIdentity,
} from "../../room-files/loaded-room-identity.ts";
import type { SceneResult } from "../../room-files/scene-result.ts";
import type { PlacementOccupant, RoomContext } from "../../room-model/room-context.ts";
import { block, boxRoom } from "../../room-model/testing/box-room.ts";
import { toPoint } from "../graph/polylines.ts";

export const FOLDER = `https://models.example/rooms/${"a".repeat(32)}/${"b".repeat(24)}/`;

export const personAt = (x: number, z: number): PlacementOccupant => {
  return { kind: "human", position: toPoint([x, 0, z]), radius: 0.2, minY: 0, maxY: 1.7 };
};

/** A room of boxes, three metres by two, with the receipt of a load. */
export async function loadedBoxRoom(things: readonly Mesh[] = []) {
  const room = boxRoom(things, { floors: [block(-1, [-1.5, -0.1, -1], [1.5, 0, 1])] });
  const result: SceneResult = {
    model_url: `${FOLDER}scene.glb`,
    manifest_url: `${FOLDER}manifest.json`,
  };
  const load = { generation: 1, roomId: "boxes", result };
  bindLoadedRoomIdentity(room.root, await captureLoadedRoomIdentity(new Uint8Array(4), load), load);
  return { ...room, result, roomId: load.roomId, loadGeneration: load.generation };
}

/** Names a sidecar in the context, and answers the reader that has its bytes. */
export async function publish(
  context: RoomContext,
  artifact: { version: number; identity: object },
) {
  const bytes = new TextEncoder().encode(JSON.stringify(artifact));
  const { version, identity } = artifact;
  const sha256 = await modelDigest(bytes);
  context.navigationArtifact = { url: "navigation_artifact.json", sha256, identity, version };
  return async (): Promise<unknown> => bytes.slice().buffer;
}
