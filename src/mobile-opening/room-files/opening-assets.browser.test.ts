import { afterEach, expect, test, vi } from "vitest";
import { deploymentOrigins } from "../../distribution/deployment-origins.ts";
import { modelDigest } from "../../lib/model-digest.ts";
import { writeGlb } from "../../scene-assets/glb.fixture.ts";
import { type ResourceReadOptions, readResource } from "../reads/share-client.ts";
import { damagedFiles } from "./damaged-files.ts";
import {
  createOpeningAssetReader,
  isImmutableOpeningActionPlanAsset,
  isImmutableOpeningAsset,
  type OpeningAssetReaderOptions,
} from "./opening-assets.ts";

const MIB = 1024 * 1024;
const task = "0123456789abcdef0123456789abcdef";
const root = `${deploymentOrigins.cnRoomBakeStore}/room-bake/${task}/0123456789abcdef01234567/`;
const digest = "a".repeat(64);
const planUrl = (sha256: string) =>
  `${root}.derived/actions/v1/${sha256}/furniture_action_plan.json`;

const readers: ReturnType<typeof createOpeningAssetReader>[] = [];
afterEach(async () => {
  for (const reader of readers.splice(0)) reader.dispose();
  await caches.delete("marquil-opening-public-assets-v1");
});

/** A whole model of 32 bytes and these. */
const model = (bytes = 0) => writeGlb({}, new Uint8Array(bytes));

/** A reader whose requests answer `body`, in the kind asked for. */
function open(body: string | ArrayBuffer, options: OpeningAssetReaderOptions = {}) {
  const read = vi.fn(async (_url: string, { type }: ResourceReadOptions) => {
    const response = new Response(body);
    return type === "blob"
      ? response.blob()
      : type === "arrayBuffer"
        ? response.arrayBuffer()
        : response.json();
  });
  const patient = { writeDelayMs: 0, storageTimeoutMs: 60_000 };
  const reader = createOpeningAssetReader({ read, ...patient, ...options });
  readers.push(reader);
  return { reader, read };
}

test.each([
  [`${root}scene.glb`, true],
  [`${root}day_open_off_atlas_01.webp`, true],
  [`${root}scene.glb?v=1`, false],
  [`${root}manifest.json`, false],
  ["https://elsewhere.example/scene.glb", false],
])("%s: kept for good is %s", (url, kept) => {
  expect(isImmutableOpeningAsset(url)).toBe(kept);
});

test.each([
  [planUrl(digest), true],
  [`${planUrl(digest)}?versionId=3`, true],
  [`${planUrl(digest)}?versionId=`, false],
  [`${planUrl(digest)}?versionId=3&x=1`, false],
  [`${planUrl(digest)}#part`, false],
  [planUrl("A".repeat(64)), false],
])("%s: a plan that names its digest is %s", (url, plan) => {
  expect(isImmutableOpeningActionPlanAsset(url)).toBe(plan);
});

test("on a second visit no model is asked for again, unless it proved damaged", async () => {
  const url = `${root}scene.glb`;
  const first = open(model());
  expect((await first.reader.read(url, { type: "arrayBuffer" })).byteLength).toBe(32);
  expect((await first.reader.read(url, { type: "blob" })).size).toBe(32);
  expect(first.read).toHaveBeenCalledTimes(1);
  await expect.poll(() => first.reader.diagnostics().entryCount).toBe(1);

  const second = open(model(4));
  const onProgress = vi.fn();
  expect((await second.reader.read(url, { type: "blob", onProgress })).size).toBe(32);
  expect(second.read).not.toHaveBeenCalled();
  expect(onProgress.mock.lastCall).toMatchObject([
    { loaded: 32, total: 32, done: true, lengthComputable: true, fromCache: true },
  ]);
  await second.reader.invalidate(url);
  expect((await second.reader.read(url, { type: "blob" })).size).toBe(36);
});

test("what isn't whole is handed over and not kept, and next read past the browser's cache", async () => {
  const url = `${root}scene.glb`;
  const hotel = open("<html>Welcome</html>");
  expect((await hotel.reader.read(url, { type: "blob" })).size).toBe(20);
  expect(hotel.reader.isCached(url)).toBe(false);
  const { reader, read } = open(model());
  await reader.read(url, { type: "blob" });
  expect(read.mock.lastCall![1].pastCache).toBe(true);
  expect(damagedFiles.has(url)).toBe(false);
});

test("a damaged model that outlives its page on the disk is downloaded anew", async () => {
  const url = `${root}scene.glb`;
  const first = open(model());
  await first.reader.read(url, { type: "blob" });
  await expect.poll(() => first.reader.diagnostics().entryCount).toBe(1);
  // The page is left before the disk has deleted it.
  void first.reader.invalidate(url);
  first.reader.dispose();
  const next = open(model(4), { maxMemoryBytes: 0 });
  for (const _ of "ab") {
    const file = await next.reader.read(url, { type: "blob", priority: "low" });
    expect(file.size).toBe(36);
  }
  expect(next.read).toHaveBeenCalledOnce();
});

test("manifests and API answers are read anew, at the same time only once", async () => {
  const { reader, read } = open('{"states":["day"]}');
  const url = `${root}manifest.json`;
  const [one, other] = (await Promise.all([reader.read(url), reader.read(`${url}#x`)])) as {
    states: string[];
  }[];
  one!.states.pop();
  expect(other).toEqual({ states: ["day"] });
  expect(read).toHaveBeenCalledTimes(1);
  await reader.read(url);
  await Promise.all([reader.read(url, { business: true }), reader.read(url, { business: true })]);
  expect(read).toHaveBeenCalledTimes(4);
  expect(reader.diagnostics().sidecars).toEqual({ started: 2, shared: 1, inflight: 0 });
});

test("a room that is left doesn't end its successor's read of the same document", async () => {
  const signals: AbortSignal[] = [];
  const { reader } = open("", {
    read: (_, { signal }) => new Promise(() => signals.push(signal!)),
  });
  const rooms = [new AbortController(), new AbortController()];
  const reads = rooms.map(({ signal }) => reader.read(`${root}objects.json`, { signal }));
  await expect.poll(() => signals).toHaveLength(1);
  for (const [index, room] of rooms.entries()) {
    expect(signals[0]!.aborted).toBe(false);
    room.abort();
    await expect(reads[index]).rejects.toThrow("Scene sidecar request cancelled");
  }
  expect(signals[0]!.aborted).toBe(true);
});

test("an action plan is kept only with the digest that its address promises", async () => {
  const plan = '{"rows":[]}';
  const sha256 = await modelDigest(new TextEncoder().encode(plan));
  const honest = open(plan);
  expect((await honest.reader.read(planUrl(sha256), { type: "blob" })).size).toBe(plan.length);
  expect(honest.read.mock.lastCall?.[1].exactUrl).toBe(true);
  const forged = open(plan);
  const read = forged.reader.read(planUrl(digest), { type: "blob" });
  await expect(read).rejects.toThrow("Action prefetch identity mismatch");
  expect(forged.reader.isCached(planUrl(digest))).toBe(false);
});

test("an action plan is cut off at its bound, whatever its digest", async () => {
  const plan = new Uint8Array(4 * MIB + 1);
  const url = planUrl(await modelDigest(plan));
  const fetchImpl = async () => Object.defineProperty(new Response(plan), "url", { value: url });
  const { reader } = open("", {
    read: (url, options) => readResource(url, { ...options, fetchImpl }),
  });
  await expect(reader.read(url, { type: "blob" })).rejects.toThrow("空间资源读取失败");
  expect(reader.isCached(url)).toBe(false);
});

test("without a disk, memory holds the files used last, within its bound", async () => {
  const cacheStorage = { open: () => Promise.reject(new Error("private")) } as never;
  const { reader, read } = open(model(), { maxMemoryBytes: 80, cacheStorage });
  const file = (name: string) => `${root}${name}.glb`;
  for (const name of "abac") await reader.read(file(name), { type: "blob" });
  expect(read).toHaveBeenCalledTimes(3);
  expect([..."abc"].map(file).map(reader.isCached)).toEqual([true, false, true]);
  expect(reader.diagnostics()).toMatchObject({ memoryBytes: 64, capacityBytes: 80, memoryHits: 1 });
  expect(await reader.canPrefetch()).toBe(true);
  expect(await open("", { maxMemoryBytes: 0, cacheStorage }).reader.canPrefetch()).toBe(false);
  expect(open("", { maxMemoryBytes: 100 * MIB }).reader.diagnostics().memoryLimit).toBe(48 * MIB);
});

test("without memory, a background read ends only when its file is on the disk", async () => {
  const { reader } = open(model(), { maxMemoryBytes: 0 });
  await reader.read(`${root}scene.glb`, { type: "blob", priority: "low" });
  expect(reader.diagnostics()).toMatchObject({ entryCount: 1, memoryBytes: 0 });
});

test("a disposed reader refuses", async () => {
  const { reader } = open("{}");
  reader.dispose();
  await expect(reader.read(`${root}manifest.json`)).rejects.toThrow("Scene reader disposed");
  expect(await reader.canPrefetch()).toBe(false);
});
