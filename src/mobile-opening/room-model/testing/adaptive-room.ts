import { Box3, type Mesh, type Object3D, Vector3 } from "three";
import type { RoomKey } from "../../../../sample-world/rooms/index.ts";
import { ROUTINE_ROOM_ID, renumber } from "../../../../sample-world/routine-room/routine-room.ts";
import { openSampleRoom } from "../../../../sample-world/testing/sample-room.ts";
import { findPresencePosition } from "../presence-placement.ts";
import { type PresenceRoomOptions, preparePresenceRoom } from "../presence-room.ts";
import type { RoomContext } from "../room-context.ts";
import { boxRoom } from "./box-room.ts";

type Options = PresenceRoomOptions & { spawn?: Vector3; roomId?: string };

const FOLDER = "https://models.example/rooms/";

async function prepare(root: Object3D, document: object, { spawn, roomId, ...options }: Options) {
  const bounds = new Box3().setFromObject(root);
  const result = {
    model_url: `${FOLDER}scene.glb`,
    manifest_url: `${FOLDER}manifest.json`,
    objects_url: `${FOLDER}objects.json`,
  };
  const context: RoomContext = { root, bounds, result, roomId, loadGeneration: 1 };
  const pacing = { yieldControl: () => {}, useWorker: false };
  const camera = { position: new Vector3(0, 4, 6) };
  const home = spawn ?? (await findPresencePosition(root, bounds, camera, pacing));
  if (!home) throw new Error("Nobody can stand in this room");
  const reader = async () => document;
  const room = await preparePresenceRoom(context, home, { reader, ...pacing, ...options });
  return { context, room };
}

/** A sample room for the adaptive engine. "routine" is the bedroom with a desk to read at. */
export function openAdaptiveRoom(key: RoomKey | "routine", options: Options = {}) {
  const { root, document } = openSampleRoom(key === "routine" ? "bedroom" : key);
  if (key !== "routine") return prepare(root, document, options);
  root.traverse(({ userData }) => renumber(userData));
  for (const row of document.objects) renumber(row);
  return prepare(root, document, { roomId: ROUTINE_ROOM_ID, ...options });
}

/** A room of blocks; `categories` says what the pieces are, by their number. */
export function openAdaptiveBoxRoom(
  things: readonly Mesh[] = [],
  { categories = {}, floors, ...options }: Options & BoxRoomPlan = {},
) {
  const objects = Object.entries(categories).map(([sourceInstance, category]) => {
    const parts = things.filter(({ userData }) => `${userData.sourceInstance}` === sourceInstance);
    const { min, max } = parts.reduce((box, part) => box.expandByObject(part), new Box3());
    const bounds = { min: min.toArray(), max: max.toArray() };
    const pivot = [(min.x + max.x) / 2, min.y, (min.z + max.z) / 2];
    return { sourceInstance, category, bounds, pivot, pivotMode: "world-bounds-bottom-center" };
  });
  const document = { version: 1, coordinates: "gltf-y-up", objects };
  const spawn = new Vector3(0, 0.006, 0);
  return prepare(boxRoom(things, { floors }).root, document, { spawn, ...options });
}

interface BoxRoomPlan {
  categories?: Record<number, string>;
  floors?: Mesh[];
}
