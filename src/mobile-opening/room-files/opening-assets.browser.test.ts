import { afterEach, expect, test, vi } from "vitest";
import { deploymentOrigins } from "../../distribution/deployment-origins.ts";
import { modelDigest } from "../furniture/baked-interactions.ts";
import type { ResourceReadOptions } from "../reads/share-client.ts";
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

/** A reader whose requests answer `body`, in the kind asked for. */
function open(body: string, options: OpeningAssetReaderOptions = {}) {
  const read = vi.fn(async (_url: string, { type }: ResourceReadOptions) => {
    const response = new Response(body);
    return type === "blob"
      ? response.blob()
      : type === "arrayBuffer"
        ? response.arrayBuffer()
        : response.json();
  });
  const reader = createOpeningAssetReader({ read, writeDelayMs: 0, ...options });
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
  const first = open("model");
  expect((await first.reader.read(url, { type: "arrayBuffer" })).byteLength).toBe(5);
  expect((await first.reader.read(url, { type: "blob" })).size).toBe(5);
  expect(first.read).toHaveBeenCalledTimes(1);
  await vi.waitFor(() => expect(first.reader.diagnostics().entryCount).toBe(1));

  const second = open("mended");
  const onProgress = vi.fn();
  expect((await second.reader.read(url, { type: "blob", onProgress })).size).toBe(5);
  expect(second.read).not.toHaveBeenCalled();
  expect(onProgress.mock.lastCall).toMatchObject([
    { loaded: 5, total: 5, done: true, lengthComputable: true, fromCache: true },
  ]);
  await second.reader.invalidate(url);
  expect((await second.reader.read(url, { type: "blob" })).size).toBe(6);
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

test("memory holds the files used last, within its bound", async () => {
  const { reader, read } = open("12345678", { maxMemoryBytes: 20, cacheStorage: undefined });
  const urls = ["a", "b", "a", "c"].map((name) => `${root}${name}.glb`);
  for (const url of urls) await reader.read(url, { type: "blob" });
  expect(read).toHaveBeenCalledTimes(3);
  expect(reader.diagnostics()).toMatchObject({ memoryBytes: 16, memoryLimit: 20, memoryHits: 1 });
  expect(open("", { maxMemoryBytes: 100 * MIB }).reader.diagnostics().memoryLimit).toBe(48 * MIB);
});

test("a disposed reader refuses", async () => {
  const { reader } = open("{}");
  reader.dispose();
  await expect(reader.read(`${root}manifest.json`)).rejects.toThrow("Scene reader disposed");
  expect(await reader.canPrefetch()).toBe(false);
});
