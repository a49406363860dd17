import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { Box3 } from "three";
import { deploymentOrigins } from "../src/distribution/deployment-origins.ts";
import {
  bindLoadedRoomIdentity,
  captureLoadedRoomIdentity,
} from "../src/mobile-opening/room-files/loaded-room-identity.ts";
import type { SceneResult } from "../src/mobile-opening/room-files/scene-result.ts";
import type { ReadResource } from "../src/mobile-opening/room-files/sidecar-reads.ts";
import type { RoomContext } from "../src/mobile-opening/room-model/room-context.ts";
import { parseModel } from "./testing/sample-person.ts";
import type { SceneWireResult } from "./world-format.ts";

/** Only on a store that the page trusts does a room keep its contact hints. */
const MODEL_STORE = deploymentOrigins.cnModelStore;

/** A baked room as the page has it once it is loaded, and a reader of its files from the disk. */
export async function openStoredRoom(worldDir: string, wire: SceneWireResult, roomId: string) {
  const withStore = (text: string) => text.replaceAll("{{models}}", MODEL_STORE);
  const reader: ReadResource = async (url, { type = "json" }) => {
    const bytes = await readFile(join(worldDir, "store", new URL(url).pathname));
    return type === "json" ? JSON.parse(withStore(bytes.toString())) : new Uint8Array(bytes).buffer;
  };
  const result: SceneResult = JSON.parse(withStore(JSON.stringify(wire)));
  const model = (await reader(result.model_url, { type: "arrayBuffer" })) as ArrayBuffer;
  const { scene: root } = await parseModel(new Uint8Array(model));
  const load = { generation: 1, roomId, result };
  const identity = await captureLoadedRoomIdentity(model, load);
  bindLoadedRoomIdentity(root, identity, load);
  const context: RoomContext = {
    root,
    bounds: new Box3().setFromObject(root),
    roomId,
    result,
    loadGeneration: load.generation,
    metadata: (await reader(result.manifest_url, {})) as RoomContext["metadata"],
    bindings: (await reader(withStore(wire.bindings_url), {})) as RoomContext["bindings"],
  };
  return { context, identity, reader };
}
