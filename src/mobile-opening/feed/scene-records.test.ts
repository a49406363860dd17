import { expect, test, vi } from "vitest";
import { API, type BackendAnswer, startBackend } from "../reads/testing/backend.ts";
import {
  atlasUrl,
  availableStates,
  delay,
  normalizeScene,
  type SceneRecord,
  waitForScene,
} from "./scene-records.ts";

const ID = "5f0c1d2e3a4b5c6d7e8f90a1b2c3d4e5";
const entry = { kind: "ruskel_tool", id: ID } as const;
const result = {
  model_url: "https://models.example/scene.glb",
  manifest_url: "https://models.example/manifest.json",
  unknown: 1,
};
const record = (state: string, members = {}): BackendAnswer => ({
  body: { code: "200", data: { id: ID, state, ...members } },
});

test("a share link is followed through queue, making and rate limit until it is ready", async () => {
  const answers = [
    record("queued"),
    record("running", { progress: { percent: 20 } }),
    { status: 429, headers: { "Retry-After": "45" } },
    record("running", { progress: { percent: 80 } }),
    record("ready", { result }),
  ];
  const { paths } = await startBackend(() => answers.shift()!);
  const waits: number[] = [];
  const states: string[] = [];
  const onRetry = vi.fn();
  const ready = await waitForScene(entry, {
    onState: ({ state }) => states.push(state),
    onRetry,
    sleep: async (ms) => void waits.push(ms),
  });
  expect(ready).toMatchObject({ state: "ready", result });
  expect(states).toEqual(["queued", "running", "running", "ready"]);
  expect(waits).toEqual([3000, 5000, 45_000, 10_000]);
  expect(onRetry).toHaveBeenCalledOnce();
  expect(new Set(paths())).toEqual(new Set([`${API}/space-shares/${ID}`]));
});

test("a failed scene is an answer, any other failed read ends the poll", async () => {
  await startBackend(() => record("failed", { error: "烘焙失败" }));
  await expect(waitForScene(entry)).resolves.toMatchObject({ state: "failed", error: "烘焙失败" });
  await startBackend(() => ({ status: 500 }));
  await expect(waitForScene(entry)).rejects.toMatchObject({ status: 500 });
});

test("an abort ends the wait between two reads at once", async () => {
  const abort = new AbortController();
  const read = async (): Promise<SceneRecord> => ({ id: ID, state: "running" });
  const { signal } = abort;
  const sleep = vi.fn(delay);
  const poll = waitForScene(entry, { signal, read, sleep, onState: () => abort.abort() });
  await expect(poll).rejects.toMatchObject({ name: "AbortError" });
  expect(sleep).toHaveBeenCalledWith(expect.any(Number), signal);
  const waiting = delay(1e12, AbortSignal.timeout(30));
  await expect(waiting).rejects.toMatchObject({ name: "AbortError" });
});

test.each([
  [{ code: 200, data: { id: ID, state: "queued" } }, "空间响应格式异常"],
  [{ code: "200", data: { id: "0".repeat(32), state: "queued" } }, "空间响应格式异常"],
  [{ code: "200", data: { id: ID, state: "melted" } }, "空间响应格式异常"],
  [{ code: "200", data: { id: ID, state: "ready", result: {} } }, "空间资源地址异常"],
])("refuses the share record %o", (body, message) => {
  expect(() => normalizeScene(body, entry)).toThrow(message);
});

test("offers the manifest's usable states that the scene names, whole or by time of day", () => {
  const manifest = { states: ["day", "day_open_off", "Night", "day", "night_open_on"] };
  expect(availableStates(manifest, { states: ["day"] })).toEqual(["day", "day_open_off"]);
  expect(availableStates(manifest, {})).toEqual(["day", "day_open_off", "night_open_on"]);
});

test("finds atlas images through the bindings, else beside the manifest", () => {
  const manifestUrl = "https://models.example/room/manifest.json";
  const beside = (atlas: string, format?: string) =>
    atlasUrl({ textureExport: { format } }, null, "evening", atlas, manifestUrl);
  expect(beside("atlas_0")).toBe("https://models.example/room/evening_atlas_0.webp");
  expect(() => beside("atlas_x")).toThrow("空间贴图格式异常");
  expect(() => beside("atlas_0", "ktx2")).toThrow("空间贴图格式异常");

  const textures = [{ state: "day", url: "../shared/a.webp" }];
  const bindings = {
    atlases: [
      { id: "atlas_1", textures: [] },
      { id: "atlas_0", textures },
    ],
  };
  const bound = (state: string, bindingsUrl?: string) =>
    atlasUrl({}, bindings, state, "atlas_0", manifestUrl, bindingsUrl);
  expect(bound("day")).toBe("https://models.example/shared/a.webp");
  expect(bound("day", "https://b.example/x/y/b.json")).toBe("https://b.example/x/shared/a.webp");
  expect(() => bound("night")).toThrow("空间贴图绑定不完整");
});
