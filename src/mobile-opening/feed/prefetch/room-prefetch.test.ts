import { expect, test, vi } from "vitest";
import { deploymentOrigins } from "../../../distribution/deployment-origins.ts";
import { MIB } from "../../../lib/bytes.ts";
import { sha256Hex } from "../../../lib/digest.ts";
import { readResource } from "../../reads/share-client.ts";
import { startBackend } from "../../reads/testing/backend.ts";
import { createOpeningAssetReader } from "../../room-files/opening-assets.ts";
import type { SceneResult } from "../../room-files/scene-result.ts";
import type { RoomEntry } from "../plaza-rooms.ts";
import type { PrefetchAssets, PrefetchReadOptions } from "./prefetch-job.ts";
import {
  createRoomPrefetch,
  initialLightingState,
  type RoomPrefetchOptions,
  roomPrefetchPolicy,
  upcomingRooms,
} from "./room-prefetch.ts";

const DELAY = 5;

test.each([
  [{ onLine: false }, 0, 0],
  [{ connection: { saveData: true } }, 0, 0],
  [{ connection: { effectiveType: "slow-2g" } }, 0, 0],
  [{ deviceMemory: 4, connection: { effectiveType: "4g" } }, 1, 16],
  [{ deviceMemory: 8, connection: { effectiveType: "3g" } }, 1, 16],
  [{ deviceMemory: 8, connection: { effectiveType: "4g" } }, 2, 48],
  [{ connection: { effectiveType: "4g" } }, 2, 32],
  [{ deviceMemory: 8 }, 2, 32],
])("on the device %o warms %i rooms within %i MiB", (device, count, mebibytes) => {
  expect(roomPrefetchPolicy(device)).toEqual({ count, maxBytes: mebibytes * MIB });
});

test("the rooms ahead wrap around and never repeat", () => {
  const rooms = [..."abb c"].map((id) => ({ id: id.trim() }));
  const ahead = (index: number, loop = true) =>
    upcomingRooms(rooms, index, 5, { loop })
      .map(({ id }) => id)
      .join("");
  expect(ahead(0)).toBe("bc");
  expect(ahead(1)).toBe("ca");
  expect(ahead(4)).toBe("ab");
  expect(ahead(4, false)).toBe("");
});

test("opens in the light of the time slider, else in the first one there is", () => {
  const manifest = { states: ["night_open_on", "day_open_off"] };
  expect(initialLightingState(manifest, {}, 1.5)).toBe("night_open_on");
  expect(initialLightingState(manifest, {}, 0.6)).toBe("day_open_off");
  expect(initialLightingState({ states: ["dusk"] }, {}, 0)).toBeUndefined();
});

const revision = (name: string) =>
  `${deploymentOrigins.cnModelStore}/room-bake-compute/${name.repeat(32)}/${name.repeat(24)}/`;
const sceneOf = (name: string): SceneResult => ({
  model_url: `${revision(name)}scene.glb`,
  manifest_url: `${revision(name)}manifest.json`,
});
const room = (name: string): RoomEntry => ({
  id: name,
  title: name,
  source: { kind: "catalog", id: name },
});
const manifest = { states: ["day_open_off", "night_open_on"], atlases: ["atlas_01", "atlas_02"] };
const policy = { count: 2, maxBytes: 32 * MIB };

const readScene: RoomPrefetchOptions["readScene"] = async ({ id }) => ({
  id,
  state: "ready",
  result: sceneOf(id),
});

/** The file names that a test saw, with the room in front: "a/scene.glb". */
const short = (path: string) => path.replace(/^.*\/(.)\1{23}\//, "$1/");

/** A thousand bytes that begin as a model or an image of that length does. */
function wholeFile(path: string): Uint8Array {
  const bytes = Buffer.alloc(1000);
  const model = path.endsWith(".glb");
  bytes.write(model ? "glTF" : "RIFF....WEBP");
  bytes.writeUInt32LE(model ? 1000 : 992, model ? 8 : 4);
  return new Uint8Array(bytes);
}

test("warms the next rooms one request at a time, so that the foreground finds them", async () => {
  const { paths } = await startBackend(({ path }) => ({
    body: path.endsWith(".json") ? manifest : wholeFile(path),
  }));
  const assets = createOpeningAssetReader();
  const prepareCompanions = vi.fn(async () => ({ status: "complete", bytes: 10 }));
  const prefetch = createRoomPrefetch({
    assets,
    readScene,
    readResource: readResource as RoomPrefetchOptions["readResource"],
    prepareCompanions,
    delayMs: DELAY,
  });
  prefetch.schedule([room("a"), room("b"), room("c")], 2, policy);
  expect(prefetch.snapshot()).toMatchObject({ active: null, queued: ["a", "b"] });
  await expect.poll(() => prefetch.snapshot().completed).toEqual(["a", "b"]);

  const files = [
    "manifest.json",
    "scene.glb",
    "night_open_on_atlas_01.webp",
    "night_open_on_atlas_02.webp",
  ];
  expect(paths().map(short)).toEqual(
    ["a", "b"].flatMap((name) => files.map((file) => `${name}/${file}`)),
  );
  expect(prepareCompanions).toHaveBeenCalledTimes(2);
  await assets.read(sceneOf("a").model_url, { type: "arrayBuffer" });
  expect(paths()).toHaveLength(8);

  prefetch.schedule([room("b"), room("a")], 2, { count: 2, maxBytes: MIB });
  await expect.poll(() => prefetch.snapshot().completed).toHaveLength(2);
  const { downloadedBytes, cachedBytes } = prefetch.snapshot();
  expect(cachedBytes).toBe(6000);
  expect(downloadedBytes).toBeLessThan(1000);
  expect(paths()).toHaveLength(10);
});

type Download = PrefetchReadOptions & { url: string; finish: (size?: number) => void };

/** A prefetch whose asset downloads the test ends by hand. */
function startPrefetch(options: Partial<RoomPrefetchOptions> & { capacityBytes?: number } = {}) {
  const downloads: Download[] = [];
  const read: PrefetchAssets["read"] = (url, request) =>
    new Promise((resolve, reject) => {
      request.signal.addEventListener("abort", () => reject(request.signal.reason));
      const finish = (size = 10) => resolve(new Blob([new Uint8Array(size)]));
      downloads.push({ url: short(url), finish, ...request });
    });
  const prefetch = createRoomPrefetch({
    assets: { read, diagnostics: () => ({ capacityBytes: options.capacityBytes }) },
    readScene,
    readResource: async () => new Blob([JSON.stringify(manifest)]),
    delayMs: DELAY,
    ...options,
  });
  const download = async (index: number) => {
    await expect.poll(() => downloads.length).toBeGreaterThan(index);
    return downloads[index]!;
  };
  return { prefetch, downloads, download };
}

const pause = (ms = 8 * DELAY) => new Promise((resolve) => setTimeout(resolve, ms));

test("a swipe to the room that is downloading keeps its download and ends all others", async () => {
  const { prefetch, downloads, download } = startPrefetch();
  prefetch.schedule([room("a"), room("b")], 0, policy);
  const model = await download(0);
  prefetch.focus(room("a"));
  expect(prefetch.snapshot()).toMatchObject({ active: "a", promoted: true, queued: [] });
  prefetch.confirm(room("a"), sceneOf("a"));
  prefetch.schedule([], 0, policy);
  expect(model.signal.aborted).toBe(false);
  model.finish();
  await expect.poll(() => prefetch.snapshot().active).toBeNull();
  expect(downloads).toHaveLength(1);

  prefetch.schedule([room("a"), room("b"), room("c")], 0, policy);
  expect(prefetch.snapshot().queued).toEqual(["b", "c"]);
  const next = await download(1);
  prefetch.focus(room("c"));
  expect(next.signal.aborted).toBe(true);
});

test("a promoted download of files that have changed since ends", async () => {
  const { prefetch, download } = startPrefetch();
  prefetch.schedule([room("a")], 0, policy);
  const model = await download(0);
  prefetch.focus(room("a"));
  prefetch.confirm(room("a"), sceneOf("b"));
  expect(model.signal.aborted).toBe(true);
  expect(prefetch.snapshot().active).toBeNull();
});

test("an unchanged window keeps its work; another time of day starts anew", async () => {
  const { prefetch, download } = startPrefetch();
  prefetch.schedule([room("a")], 0.2, policy);
  const model = await download(0);
  prefetch.schedule([room("a")], 0.4, policy);
  expect(model.signal.aborted).toBe(false);
  prefetch.schedule([room("a")], 0.6, policy);
  expect(model.signal.aborted).toBe(true);
  expect((await download(1)).url).toBe("a/scene.glb");
  prefetch.dispose();
  expect(prefetch.snapshot()).toMatchObject({ queued: [] });
});

test("waits between two requests while the visitor is busy", async () => {
  const documents: string[] = [];
  const { prefetch: reader } = startPrefetch({
    readScene: async ({ id }) => {
      const bindings_url = `${revision(id)}bindings.json`;
      return { id, state: "ready", result: { ...sceneOf(id), bindings_url } };
    },
    async readResource(url) {
      if (documents.push(short(url)) === 1) reader.pause();
      return new Blob([JSON.stringify(manifest)]);
    },
  });
  reader.schedule([room("a")], 0, policy);
  await expect.poll(() => documents).toHaveLength(1);
  await pause();
  expect(documents).toEqual(["a/manifest.json"]);
  reader.resume();
  await expect.poll(() => documents).toContain("a/bindings.json");

  const { prefetch, downloads, download } = startPrefetch();
  prefetch.schedule([room("a")], 0, policy);
  const model = await download(0);
  prefetch.pause();
  model.finish();
  await pause();
  expect(downloads).toHaveLength(1);
  prefetch.resume();
  expect((await download(1)).url).toBe("a/day_open_off_atlas_01.webp");
});

test("ends a download as soon as it announces more than the budget", async () => {
  const { prefetch, download } = startPrefetch();
  prefetch.schedule([room("a")], 0, { count: 1, maxBytes: MIB });
  const model = await download(0);
  model.onProgress({ loaded: 10, total: MIB - 1000 });
  expect(model.signal.aborted).toBe(false);
  model.onProgress({ loaded: 20, total: MIB });
  expect(model.signal.aborted).toBe(true);
  await expect.poll(() => prefetch.snapshot().skipped).toEqual(["a"]);
  expect(prefetch.snapshot().downloadedBytes).toBe(20 + JSON.stringify(manifest).length);
});

test("the second room never pushes the first one out of a small storage", async () => {
  const { prefetch, download } = startPrefetch({ capacityBytes: MIB - 1000 });
  prefetch.schedule([room("a"), room("b")], 0, { count: 2, maxBytes: MIB });
  for (const index of [0, 1, 2]) (await download(index)).finish(1000);
  await expect.poll(() => prefetch.snapshot().skipped).toEqual(["b"]);
  expect(prefetch.snapshot().completed).toEqual(["a"]);
});

test("tells rooms that failed from those that had nothing to warm", async () => {
  const { prefetch } = startPrefetch({
    readScene: async ({ id }) => {
      if (id === "a") throw new Error("offline");
      return { id, state: "running" };
    },
  });
  prefetch.schedule([room("a"), room("b")], 0, policy);
  await expect.poll(() => prefetch.snapshot().skipped).toEqual(["b"]);
  expect(prefetch.snapshot().failed).toEqual(["a"]);
});

test.each([
  ["is lost", () => Promise.reject(new Error("no cast"))],
  ["ends above the budget", async () => ({ status: "complete", bytes: policy.maxBytes })],
])("a cast that %s leaves a warm room", async (_, prepareCompanions) => {
  const { prefetch, download } = startPrefetch({ prepareCompanions });
  prefetch.schedule([room("a")], 0, policy);
  for (const index of [0, 1, 2]) (await download(index)).finish();
  await expect.poll(() => prefetch.snapshot().partial).toEqual(["a"]);
});

test("the scenes of both rooms come before any cast, whose bytes stay held until the next window", async () => {
  const casts: { signal: AbortSignal; after: number }[] = [];
  const { prefetch, downloads, download } = startPrefetch({
    async prepareCompanions(_, { signal }) {
      casts.push({ signal, after: downloads.length });
      return { status: "complete" };
    },
  });
  prefetch.schedule([room("a"), room("b")], 0, { count: 2, maxBytes: 96 * MIB });
  for (let index = 0; index < 6; index++) (await download(index)).finish();
  await expect.poll(() => prefetch.snapshot().completed).toEqual(["a", "b"]);
  expect(prefetch.snapshot().budgetBytes).toBe(48 * MIB);
  expect(casts[0]).toMatchObject({ after: 6, signal: { aborted: false } });
  prefetch.schedule([], 0, policy);
  expect(casts[0]!.signal.aborted).toBe(true);
});

test("a room opened by a link is warmed only through a public detail that confirms it", async () => {
  const publicationId = "0199a3b4-c5d6-7e8f-9a0b-1c2d3e4f5a6b";
  const shared = (id: string): RoomEntry => ({ ...room(id), source: { kind: "ruskel_tool", id } });
  const anotherRoom = vi.fn(
    async () => ({ id: "c", state: "ready", result: sceneOf("c") }) as const,
  );
  const { prefetch } = startPrefetch({ readScene: anotherRoom });
  prefetch.schedule([shared("a"), { ...shared("b"), publicationId }], 0, policy);
  await expect.poll(() => prefetch.snapshot().skipped).toEqual(["a", "b"]);
  expect(anotherRoom).toHaveBeenCalledExactlyOnceWith(
    { kind: "plaza", id: "b", publicationId },
    expect.objectContaining({ priority: "low" }),
  );
});

test("a file that cannot be kept ends the whole window", async () => {
  const read = vi.fn(async () => new Blob(["model"]));
  const { prefetch } = startPrefetch({ assets: { read, isCached: () => false } });
  prefetch.schedule([room("a"), room("b")], 0, policy);
  await expect.poll(() => prefetch.snapshot().skipped).toEqual(["a"]);
  await pause();
  expect(read).toHaveBeenCalledOnce();
});

test("fetches the furniture action plan of this very model right after it", async () => {
  const digest = await sha256Hex(new Uint8Array(10));
  const sha256 = "f".repeat(64);
  const plan = {
    status: "ready",
    schema: "tolvane-furniture-action-plan",
    version: 1,
    sha256,
    model_sha256: digest,
    bytes: 100,
    url: `${revision("a")}.derived/actions/v1/${sha256}/furniture_action_plan.json`,
  };
  const urls: string[] = [];
  for (const furniture_action_plan of [plan, { ...plan, model_sha256: sha256 }]) {
    const { prefetch, download } = startPrefetch({
      readScene: async ({ id }) => ({
        id,
        state: "ready",
        result: { ...sceneOf(id), furniture_action_plan },
      }),
    });
    prefetch.schedule([room("a")], 0, policy);
    (await download(0)).finish();
    urls.push((await download(1)).url);
    prefetch.dispose();
  }
  expect(urls[0]).toContain("furniture_action_plan.json");
  expect(urls[1]).toBe("a/day_open_off_atlas_01.webp");
});
