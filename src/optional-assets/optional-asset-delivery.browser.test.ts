/*
 * Exercises the optional asset reader in a real browser, with its Cache Storage but with a mocked
 * fetch. Most tests build a reader through `createReader`, queue answers on its mock and then
 * check the requests, the events and what was stored. The cache outlives a reader, so it is
 * cleared after each test. The last tests check local resolution, credentials and the admission of
 * registries.
 */
import { afterEach, expect, test, vi } from "vitest";
import { sha256Hex } from "../lib/digest.ts";
import {
  assetRequestCredentials,
  createOptionalAssetReader,
  type OptionalAssetEvent,
  type OptionalAssetReaderOptions,
} from "./optional-asset-delivery.ts";
import { admitRegistry } from "./optional-asset-registry.ts";

const storeOrigin = "https://static.example";
const page = "https://www.example/mobile-opening/index.html";
const type = "model/gltf-binary";
const cat = new TextEncoder().encode("a cat, meshed");
/**
 * Computed from the bytes, so the registry below matches the answers that the tests serve.
 */
const sha256 = await sha256Hex(cat);
const path = "marquil-roam/assets/pets/user-cat/cat.glb";
const url = `${storeOrigin}/tolvane-cn/r1/sha256/${sha256}.glb`;
const asset = { path, sha256, bytes: cat.length, contentType: type, url };
const sourceUrl = "https://models.example/girl.glb";
/**
 * Shares its bytes, digest and store address with the cat; only the path and the source differ.
 * One default answer therefore serves both.
 */
const girl = { ...asset, path: "mobile-assets/first-run/girl-1.glb", sourceUrl };
const registry = {
  schema: 1,
  region: "CN",
  version: "v1",
  assets: [asset],
  firstRun: [girl],
} as const;
const policy = { enabled: true, region: "CN" };

const open: { dispose(): void }[] = [];
// Emptying the list while disposing keeps a reader from being disposed again after a later test.
// Deleting the cache stops a stored copy from answering the next test's request.
afterEach(async () => {
  for (const reader of open.splice(0)) reader.dispose();
  await caches.delete("tolvane-public-optional-assets-v1");
});

/**
 * A body can be read only once, so the default mock calls this anew for each request.
 */
function answer(body: BodyInit = cat, headers: Record<string, string> = {}): Response {
  return new Response(body, { headers: { "content-type": type, ...headers } });
}

/**
 * Options are spread last: `policy: undefined` removes the default policy, and a test's own
 * `fetchImpl` replaces the mock returned here, which then sees no calls.
 */
function createReader(options: OptionalAssetReaderOptions = {}) {
  const fetchImpl = vi.fn(async (_input: RequestInfo | URL, _init?: RequestInit) => answer());
  const reader = createOptionalAssetReader({
    registry,
    policy,
    storeOrigin,
    baseURL: page,
    fetchImpl,
    ...options,
  });
  open.push(reader);
  const events: OptionalAssetEvent[] = [];
  reader.subscribe((event) => events.push(event));
  // A failed event shows up as its code, others as their phase.
  const phases = () => events.map(({ phase, code }) => code ?? phase);
  return { reader, fetchImpl, events, phases };
}

test("a file that its store sends packed has another length on the way", async () => {
  const { reader, fetchImpl } = createReader();
  const headers = { "content-encoding": "gzip", "content-length": "5" };
  fetchImpl.mockResolvedValueOnce(answer(cat, headers));
  expect((await reader.fetchOptionalAsset(url)).ok).toBe(true);
});

test("a file has one stored copy, whichever way it is asked for", async () => {
  const { reader, fetchImpl, phases, events } = createReader();
  // Asked for by page path with a version query, yet the one request made goes to the store's
  // address.
  const response = await reader.fetchOptionalAsset(`/${path}?v=7`);
  expect(response.headers.get("x-tolvane-resource-sha256")).toBe(sha256);
  expect(new Uint8Array(await response.arrayBuffer())).toEqual(cat);
  expect(fetchImpl.mock.calls).toEqual([
    [url, expect.objectContaining({ credentials: "omit", redirect: "error", cache: "no-store" })],
  ]);
  // Only the ends are compared, since progress may be reported in between.
  expect([phases().at(0), phases().at(-1)]).toEqual(["loading", "ready"]);
  expect(events.at(-1)).toEqual({
    path,
    firstRun: false,
    phase: "ready",
    loaded: cat.length,
    total: cat.length,
  });
  // The copy has to be written before a second reader can find it.
  await reader.drainStorage();

  // The new reader shares nothing with the first but the browser's cache, so its missing request
  // proves that the copy came from there.
  const again = createReader();
  await again.reader.fetchOptionalAsset(url);
  expect(again.fetchImpl).not.toHaveBeenCalled();
  expect(again.phases()).toEqual(["cached", "ready"]);
});

// Each case differs from a plain read of a registered file in one way. The fourth shows that the
// method of a Request object counts, even when the init says GET.
test.each([
  ["another query", `/${path}?size=1`, {}, {}],
  ["another method", `/${path}`, { method: "HEAD" }, {}],
  ["a request of another method", new Request(url, { method: "HEAD" }), { method: "GET" }, {}],
  ["an unregistered file", "/marquil-roam/assets/pets/fox.glb", {}, {}],
  ["a policy that is off", `/${path}`, {}, { policy: { enabled: false } }],
])("%s passes through as it was asked", async (_, input, init, options) => {
  const { reader, fetchImpl, events } = createReader(options);
  await reader.fetchOptionalAsset(input, init);
  // The same arguments must arrive, with nothing added, and no events may be reported for such a
  // request.
  expect(fetchImpl.mock.calls).toEqual([[input, init]]);
  expect(events).toEqual([]);
});

// The registered file has 13 bytes. "a cat, meshed!" has 14 and fails by length, while "a dog,
// meshed" also has 13, so only its digest gives it away.
test.each([
  ["ASSET_HTTP_404", new Response("", { status: 404 })],
  ["ASSET_MIME_MISMATCH", answer(cat, { "content-type": "application/octet-stream" })],
  ["ASSET_LENGTH_MISMATCH", answer(cat, { "content-length": "5" })],
  ["ASSET_LENGTH_MISMATCH", answer("a cat, meshed!")],
  ["ASSET_HASH_MISMATCH", answer("a dog, meshed")],
])("%s: a wrong answer is neither delivered nor kept", async (code, response) => {
  const { reader, fetchImpl, phases } = createReader();
  // Only the first request gets the wrong answer. The read at the end falls back to the good
  // default and shows that the failure didn't stick to the file.
  fetchImpl.mockResolvedValueOnce(response);
  const read = reader.fetchOptionalAsset(url);
  await expect(read).rejects.toMatchObject({ code, message: "资源加载失败，请重试" });
  expect(phases().at(-1)).toBe(code);
  // Else the rest of a refused answer would go on arriving.
  expect(fetchImpl.mock.lastCall![1]!.signal!.aborted).toBe(true);
  expect((await reader.fetchOptionalAsset(url)).ok).toBe(true);
});

test("a stored copy that was altered is deleted, and the next read downloads", async () => {
  const store = await caches.open("tolvane-public-optional-assets-v1");
  // The altered copy has the right length, and its header says so too, so the digest is what must
  // expose it.
  const headers = { "x-marquil-bytes": String(cat.length), "x-marquil-used": "1" };
  await store.put(url, new Response("a dog, meshed", { headers }));
  const { reader, fetchImpl } = createReader();
  await expect(reader.fetchOptionalAsset(url)).rejects.toMatchObject({
    code: "ASSET_HASH_MISMATCH",
  });
  expect(await store.match(url)).toBeUndefined();
  expect((await reader.fetchOptionalAsset(url)).ok).toBe(true);
  // One request in total: the first read failed on the stored copy without turning to the network,
  // and the second one downloaded.
  expect(fetchImpl).toHaveBeenCalledTimes(1);
});

test("a transfer that stalls, or drips on and on, is given up", async () => {
  // Sends one byte about every 8 ms, so the 13 bytes would need over 100 ms.
  const dripping = new ReadableStream({
    async pull(stream) {
      await new Promise((next) => setTimeout(next, 8));
      stream.enqueue(cat.slice(0, 1));
    },
  });
  const stalled = createReader({ idleTimeoutMs: 20 });
  stalled.fetchImpl.mockResolvedValue(answer(new ReadableStream()));
  // The gaps stay below the idle limit of 50 ms, so here it is the limit of 30 ms on the whole
  // transfer that ends it. The stalled reader tests the idle limit, with a stream that sends
  // nothing.
  const slow = createReader({ idleTimeoutMs: 50, maxTransferMs: 30 });
  slow.fetchImpl.mockResolvedValue(answer(dripping));
  for (const { reader } of [stalled, slow]) {
    await expect(reader.fetchOptionalAsset(url)).rejects.toMatchObject({ code: "ASSET_TIMEOUT" });
  }
});

/** Keeps every request open until it is aborted. */
const holding = () =>
  vi.fn(
    (_: unknown, init?: RequestInit) =>
      new Promise<Response>((_, reject) => {
        // Rejects with the signal's own reason, as `fetch` does, so the reader sees the error that
        // it aborted with.
        init?.signal?.addEventListener("abort", () => reject(init.signal!.reason));
      }),
  );

test("cancelling a file ends it for all readers until it is asked for again", async () => {
  const fetchImpl = holding();
  const { reader, phases } = createReader({ fetchImpl: fetchImpl as typeof fetch });
  // Two spellings of one file, which must share a single request.
  const both = [reader.fetchOptionalAsset(url), reader.fetchOptionalAsset(`/${path}`)];
  // Waits until the request is open, so that the cancellation meets a running transfer and not one
  // that is yet to start.
  await expect.poll(() => fetchImpl).toHaveBeenCalledTimes(1);
  reader.cancel(path);
  for (const read of both) await expect(read).rejects.toMatchObject({ name: "AbortError" });
  // Each of the two readers is told, though they shared one transfer.
  expect(phases().filter((phase) => phase === "ASSET_CANCELLED")).toHaveLength(2);
  await expect(reader.fetchOptionalAsset(url)).rejects.toThrow("Resource download cancelled");
  expect(phases()).toHaveLength(4);
  // Needed because the holding mock would leave the retry open; this one answer lets it finish.
  fetchImpl.mockResolvedValueOnce(answer());
  expect((await reader.retryDownload(path)).ok).toBe(true);
  await expect(reader.retryDownload("fox.glb")).rejects.toMatchObject({
    code: "ASSET_NOT_REGISTERED",
  });
});

test("a first-run model that is asked for again by its source brings no other cancelled file back", async () => {
  const { reader } = createReader();
  // Both files have the same digest and store address, so the cancellation has to be kept by path:
  // lifting it for the model must leave the cat cancelled.
  for (const { path } of [asset, girl]) reader.cancel(path);
  reader.retry(sourceUrl);
  expect((await reader.fetchOptionalAsset(sourceUrl)).ok).toBe(true);
  await expect(reader.fetchOptionalAsset(url)).rejects.toThrow("Resource download cancelled");
});

test("a hidden page transfers nothing", async () => {
  const fetchImpl = holding();
  const { reader } = createReader({ fetchImpl: fetchImpl as typeof fetch });
  const running = reader.fetchOptionalAsset(url);
  // The request has to be open first, else `suspend` would have nothing to abort.
  await expect.poll(() => fetchImpl).toHaveBeenCalledTimes(1);
  reader.suspend();
  await expect(running).rejects.toMatchObject({ name: "AbortError" });
  // While suspended, a new read is refused as well, until `resume` is called.
  await expect(reader.fetchOptionalAsset(url)).rejects.toMatchObject({ name: "AbortError" });
  reader.resume();
  fetchImpl.mockResolvedValueOnce(answer());
  expect((await reader.fetchOptionalAsset(url)).ok).toBe(true);
});

test("the deployment's policy must name this registry, and is asked again after a failure", async () => {
  // Without a policy in the options, the reader has to fetch the deployment's own.
  const { reader, fetchImpl } = createReader({ policy: undefined });
  const named = (registryVersion: string, region = "CN") =>
    Response.json({ schema: 1, enabled: true, registryVersion, region });
  // The first policy names another registry version and is refused; the second one matches. A
  // refused policy must not be remembered, or the second read would fail too.
  fetchImpl.mockResolvedValueOnce(named("v0")).mockResolvedValueOnce(named("v1"));
  await expect(reader.fetchOptionalAsset(url)).rejects.toMatchObject({
    code: "ASSET_POLICY_INVALID",
  });
  expect((await reader.fetchOptionalAsset(url)).ok).toBe(true);
  // Two requests for the policy and one for the file: nothing was downloaded under the refused
  // policy.
  expect(fetchImpl.mock.calls.map(([input]) => input)).toEqual([
    ...Array(2).fill("https://www.example/optional-asset-policy.json"),
    url,
  ]);
  // With an accepted policy at hand, preparing adds no fourth request.
  reader.prepare();
  expect(fetchImpl).toHaveBeenCalledTimes(3);
  const global = createReader({ policy: { enabled: true, region: "GLOBAL" } });
  const read = global.reader.fetchOptionalAsset(url);
  await expect(read).rejects.toMatchObject({ code: "ASSET_REGION_MISMATCH" });
  // A policy for another region stops the read before any event is reported.
  expect(global.events).toEqual([]);
});

test("a policy that doesn't come is a failure, not a cancellation", async () => {
  // Lets the test pass the policy's time limit without really waiting for it.
  vi.useFakeTimers();
  const fetchImpl = holding() as typeof fetch;
  const { reader } = createReader({ policy: undefined, fetchImpl });
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const refused = expect(reader.fetchOptionalAsset(url)).rejects.toMatchObject({
    code: "ASSET_POLICY_UNAVAILABLE",
  });
  await vi.advanceTimersByTimeAsync(5000);
  // Restored before the result is awaited, so that a failed expectation can't leave later tests on
  // the fake clock.
  vi.useRealTimers();
  await refused;
});

test("the first-run model comes from the app's own copy and is never stored", async () => {
  const shell = "https://localhost/mobile-opening/index.html";
  const { reader, fetchImpl } = createReader({
    baseURL: shell,
    policy: { ...policy, firstRunLocal: true },
  });
  // A Blob without a type gives a response without a content type, and the app's own copy must be
  // accepted all the same.
  fetchImpl.mockImplementation(async () => new Response(new Blob([cat])));
  for (let visit = 0; visit < 2; visit++) await reader.fetchOptionalAsset(sourceUrl);
  await reader.drainStorage();
  const local = "https://localhost/mobile-assets/first-run/girl-1.glb";
  // The second visit asks for the local file again, which fits with the empty store below.
  expect(fetchImpl.mock.calls.map(([input]) => input)).toEqual([local, local]);
  expect(reader.diagnostics().entryCount).toBe(0);
});

test("a first-run model that came damaged is read past the browser's cache once", async () => {
  const { reader, fetchImpl } = createReader();
  // Has the right length but one wrong letter, so the damage shows only in the digest.
  fetchImpl.mockResolvedValueOnce(answer("a cat, mashed"));
  await expect(reader.fetchOptionalAsset(sourceUrl)).rejects.toThrow();
  for (let visit = 0; visit < 2; visit++) await reader.fetchOptionalAsset(sourceUrl);
  const modes = fetchImpl.mock.calls.map(([, init]) => init!.cache);
  // The read after the failure bypasses the browser's HTTP cache, which might hand back the same
  // damaged bytes. Once that has worked, the next read uses the cache as usual.
  expect(modes).toEqual(["default", "reload", "default"]);
});

test.each([
  ["https://localhost", `https://localhost/${path}`, 0],
  ["https://localhost:8443", url, 1],
  ["https://www.example", url, 1],
])("a page on %s takes a file that the app carries from %s", async (origin, source, stored) => {
  const { reader, fetchImpl } = createReader({
    baseURL: `${origin}/mobile-opening/index.html`,
    policy: { ...policy, optionalBundledLocal: true },
  });
  await reader.fetchOptionalAsset(url);
  await reader.drainStorage();
  expect(fetchImpl.mock.lastCall?.[0]).toBe(source);
  expect(reader.diagnostics().entryCount).toBe(stored);
});

test("only registered files of this page resolve, and only its own origin gets cookies", () => {
  const { reader } = createReader();
  // The version query is accepted but doesn't appear in the result. Another query, another origin
  // or an unregistered file gives null.
  expect(reader.resolveLocalRequest("/", `${path}?v=2`)).toBe(`https://www.example/${path}`);
  for (const [root, file] of [
    ["/", "fox.glb"],
    ["https://other.example/", path],
    ["/", `${path}?x=1`],
  ]) {
    expect(reader.resolveLocalRequest(root!, file!)).toBeNull();
  }
  // The first address is relative and so belongs to the page's origin, while the store is another
  // origin and gets no cookies.
  expect(assetRequestCredentials("/a.glb", page)).toBe("same-origin");
  expect(assetRequestCredentials(url, page)).toBe("omit");
});

// Each row spoils one field of an otherwise valid registry, so the message can come only from that
// field. The sizes are one byte over 16 MiB for an asset and 32 MiB for a first-run model.
test.each([
  ["Invalid optional asset registry", { path: "marquil-roam/assets/pets/../cat.glb" }, {}],
  ["Invalid optional asset registry", { bytes: 16 * 2 ** 20 + 1 }, {}],
  ["Invalid public asset destination", { url: url.replace("static", "other") }, {}],
  ["Invalid public asset destination", { url: url.replace("tolvane-cn", "private") }, {}],
  ["Invalid public asset destination", { url: `${url}?v=1` }, {}],
  ["Invalid first-run asset", {}, { bytes: 32 * 2 ** 20 + 1 }],
  ["Invalid first-run source", {}, { sourceUrl: "http://models.example/girl.glb" }],
])("%s: %j %j", (message, changedAsset, changedModel) => {
  const changed = {
    assets: [{ ...asset, ...changedAsset }],
    firstRun: [{ ...girl, ...changedModel }],
  };
  expect(() => admitRegistry({ ...registry, ...changed }, storeOrigin)).toThrow(message);
});

test("a store below a path has its files admitted: else no room would have its resident", () => {
  const below = `${storeOrigin}/files`;
  // Only the address changes, to stay below the store's path. `toBe` also requires that the
  // admitted registry keeps the same array instead of a copy.
  const assets = [{ ...asset, url: url.replace(storeOrigin, below) }];
  expect(admitRegistry({ ...registry, assets }, below).assets).toBe(assets);
});
