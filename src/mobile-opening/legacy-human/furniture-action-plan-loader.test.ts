import { Vector3 } from "three";
import { describe, expect, it, vi } from "vitest";
import { abortableDelay } from "../../lib/abort.ts";
import { sha256Hex } from "../../lib/digest.ts";
import { actionPlanPath } from "../room-files/action-plan-descriptor.ts";
import {
  bindLoadedRoomIdentity,
  captureLoadedRoomIdentity,
  renewLoadedRoomIdentity,
} from "../room-files/loaded-room-identity.ts";
import type { SceneResult } from "../room-files/scene-result.ts";
import type { RoomContext } from "../room-model/room-context.ts";
import { readFurnitureActionPlan } from "./furniture-action-plan-loader.ts";
import { isPointPlacementRoom } from "./placement/placement-types.ts";
import { KEYS, moveIn, plainRoom } from "./testing/furnished-home.ts";

const FORMAT = { schema: "tolvane-furniture-action-plan", version: 1 };
const FOLDER = "https://models.example/room/";

interface Changes {
  identity?: object;
  descriptor?: object;
  address?(url: string): string;
  rows?: unknown[];
}

/** A loaded room whose plan was made on another host. */
async function plannedRoom({ identity, descriptor, address = String, rows = [] }: Changes = {}) {
  const home = plainRoom();
  const model = new Uint8Array([1, 2, 3]);
  const model_sha256 = await sha256Hex(model);
  const result = { model_url: `${FOLDER}scene.glb`, model_sha256 } as SceneResult;
  const load = { generation: 1, roomId: "room", result };
  const receipt = await captureLoadedRoomIdentity(model, load);
  bindLoadedRoomIdentity(home.context.root, receipt, load);
  const key = receipt.key.replace("models.example", "elsewhere.example");
  const plan = {
    ...FORMAT,
    identity: { roomId: "room", modelSha256: model_sha256, key, ...identity },
    rows,
  };
  const file = new TextEncoder().encode(JSON.stringify(plan));
  const sha256 = await sha256Hex(file);
  const url = address(FOLDER + actionPlanPath(sha256));
  const described = { ...FORMAT, status: "ready", url, sha256, bytes: file.length, model_sha256 };
  result.furniture_action_plan = { ...described, ...descriptor };
  const context: RoomContext = { ...home.context, result, roomId: "room", loadGeneration: 1 };
  return { ...home, context, load, plan, file, reader: vi.fn(async () => file.buffer) };
}

describe("reading a plan", () => {
  it("downloads it once for each load", async () => {
    const { context, load, plan, reader } = await plannedRoom({
      address: (url) => `${url}?versionId=7`,
    });
    const first = await readFurnitureActionPlan(context, { reader });
    expect(first).toEqual(plan);
    expect(await readFurnitureActionPlan(context, { reader })).toBe(first);
    renewLoadedRoomIdentity(context.root, { ...load, generation: 2 });
    await readFurnitureActionPlan({ ...context, loadGeneration: 2 }, { reader });
    expect(reader).toHaveBeenCalledTimes(2);
  });

  it.each<[string, Changes]>([
    ["on another host", { address: (url) => url.replace("models", "other") }],
    ["behind a password", { address: (url) => url.replace("//", "//a:b@") }],
    ["with a second parameter", { address: (url) => `${url}?versionId=7&x=1` }],
    ["of another length", { descriptor: { bytes: 9 } }],
    ["of another model", { descriptor: { model_sha256: "0".repeat(64) } }],
    ["of another room", { identity: { roomId: "other" } }],
    ["of other geometry", { identity: { key: "[]" } }],
  ])("finds none %s", async (_, changes) => {
    const { context, reader } = await plannedRoom(changes);
    expect(await readFurnitureActionPlan(context, { reader })).toBeNull();
  });

  it("does without an altered or late one, and aborts only for a lost owner", async () => {
    const { context, file, reader } = await plannedRoom({ rows: [1] });
    file[file.lastIndexOf("1".charCodeAt(0))] = "2".charCodeAt(0);
    expect(await readFurnitureActionPlan(context, { reader })).toBeNull();
    const stalled = (timeoutMs?: number, signal?: AbortSignal) =>
      readFurnitureActionPlan(context, {
        reader: (_, request) => abortableDelay(1e9, request.signal),
        ...{ timeoutMs, signal },
      });
    expect(await stalled(1)).toBeNull();
    const owner = new AbortController();
    const reading = stalled(1e9, owner.signal);
    owner.abort();
    await expect(reading).rejects.toThrow("Action plan owner changed");
  });
});

describe("a planned seat", () => {
  const nomination = {
    plannedStatus: "ready",
    verification: { contact: true, exit: true, cancel: true },
    rigSha256: "rig",
    ...{ approach: [-1.8, 0.006, -1.5], position: [-1.8, 0.45, -2.2], quaternion: [0, 0, 0, 1] },
    ...{ yaw: 0, surface: 0.45, floorY: 0, exitKind: "local-placement" },
  };
  const bounds = { min: [-2.4, 0, -2.6], max: [-1.4, 0.9, -2] };
  const row = { key: KEYS.bench, id: "relax", category: "沙发", bounds, nomination };

  async function sit(changes: object) {
    const home = await plannedRoom({ rows: [null, { ...row, ...changes }] });
    home.context.furnitureActionPlan = home.plan;
    const { room, requests, driver, at } = await moveIn(home, "placement");
    expect(await requests.start({ id: "relax", key: KEYS.bench }, { wait: true })).toBe(true);
    driver.release();
    return { at, seatQueries: isPointPlacementRoom(room) && room.diagnostics.seatQueries };
  }

  it("is taken without a search, and left at its planned exit", async () => {
    expect(await sit({})).toEqual({ seatQueries: 0, at: new Vector3(...nomination.approach) });
  });

  it.each([
    ["the furniture has moved", { bounds: { ...bounds, min: [-2.5, 0, -2.6] } }],
    ["the row is malformed", { nomination: { ...nomination, position: [0, null, 0] } }],
    [
      "its approach is blocked",
      { nomination: { ...nomination, rigSha256: "", approach: [1, 0, -1] } },
    ],
  ])("is searched for when %s", async (_, changes) => {
    expect((await sit(changes)).seatQueries).toBe(1);
  });
});
