import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { Box3 } from "three";
import { deploymentOrigins } from "../../src/distribution/deployment-origins.ts";
import {
  bindLoadedRoomIdentity,
  captureLoadedRoomIdentity,
} from "../../src/mobile-opening/room-files/loaded-room-identity.ts";
import type { SceneResult } from "../../src/mobile-opening/room-files/scene-result.ts";
import type { ReadResource } from "../../src/mobile-opening/room-files/sidecar-reads.ts";
import type { RoomContext } from "../../src/mobile-opening/room-model/room-context.ts";
import { withStores } from "../server/world.ts";
import { parseModel } from "../testing/sample-person.ts";
import type { SceneWireResult } from "../world-format.ts";

/** A room of a world on disk as the page has it once it is loaded, and a reader of that world's store. */
export async function openStoredRoom(worldDir: string, stored: SceneWireResult) {
  const parse = (text: string) => JSON.parse(withStores(text, deploymentOrigins));
  const file = (url: string) => readFile(join(worldDir, "store", new URL(url).pathname));
  const json = async (url?: string) => url && parse(String(await file(url)));
  const reader: ReadResource = async (url, { type }) =>
    type === "arrayBuffer" ? new Uint8Array(await file(url)).buffer : json(url);

  const result: SceneResult = parse(JSON.stringify(stored));
  const bytes = await file(result.model_url);
  const { scene: root } = await parseModel(bytes);
  const load = { generation: 1, roomId: "stored", result };
  bindLoadedRoomIdentity(root, await captureLoadedRoomIdentity(bytes, load), load);
  const context: RoomContext = {
    root,
    bounds: new Box3().setFromObject(root),
    result,
    metadata: await json(result.manifest_url),
    bindings: await json(result.bindings_url),
    roomId: load.roomId,
    loadGeneration: load.generation,
  };
  return { context, reader };
}
