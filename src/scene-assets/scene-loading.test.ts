import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, test, vi } from "vitest";
import {
  fetchSceneAsset,
  loadProgressiveBakedMaps,
  type SceneAssetProgress,
  waitFor,
} from "./scene-loading.ts";

const closers: (() => void)[] = [];
afterEach(() => {
  for (const close of closers.splice(0)) close();
});

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer).listen(0);
  await new Promise((listening) => server.once("listening", listening));
  closers.push(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://localhost:${(server.address() as AddressInfo).port}/room.glb`;
}

test("a wait ends by its deadline and hands on what comes too late", async () => {
  const late = vi.fn();
  const slow = () => new Promise<string>((done) => setTimeout(done, 30, "image"));
  await expect(
    waitFor(slow, { timeoutMs: 5, label: "Texture decode", onLateValue: late }),
  ).rejects.toMatchObject({ name: "TimeoutError", message: "Texture decode timed out" });
  await expect.poll(() => late).toHaveBeenCalledWith("image");

  const never = vi.fn();
  const aborted = waitFor(never, { signal: AbortSignal.abort() });
  await expect(aborted).rejects.toMatchObject({ name: "AbortError" });
  expect(never).not.toHaveBeenCalled();
});

test("a download reports its bytes and comes in the kind asked for", async () => {
  let finish = () => {};
  const url = await serve((_, response) => {
    finish = () => response.end('as":1}');
    response.setHeader("content-length", 11);
    response.write('{"atl');
  });
  const reports: SceneAssetProgress[] = [];
  const onProgress = (one: SceneAssetProgress) => {
    reports.push(one);
    if (one.loaded === 5) finish();
  };
  const json = await fetchSceneAsset(url, { kind: "json", onProgress });
  expect(json).toEqual({ atlas: 1 });
  expect(reports[0]).toEqual({ url, loaded: 5, total: 11 });
  expect(reports.at(-1)).toEqual({ url, loaded: 11, total: 11, complete: true });
  const blob = await fetchSceneAsset(url, { kind: "blob", onProgress });
  expect([blob.size, blob.type]).toEqual([11, "image/webp"]);
});

test("a refused, stalled or aborted download fails and leaves no request open", async () => {
  const refused = await serve((_, response) => response.writeHead(404).end());
  await expect(fetchSceneAsset(refused)).rejects.toThrow("Asset unavailable: 404");

  const closed = vi.fn();
  const stalled = await serve((_, response) => {
    response.on("close", closed);
    response.write("first bytes");
  });
  await expect(fetchSceneAsset(stalled, { idleTimeoutMs: 1000 })).rejects.toThrow(
    "Download timed out",
  );
  await expect.poll(() => closed).toHaveBeenCalledTimes(1);

  const silent = vi.fn<typeof fetch>(() => new Promise(() => {}));
  const unanswered = fetchSceneAsset(stalled, { fetchImpl: silent, idleTimeoutMs: 1 });
  await expect(unanswered).rejects.toThrow("Connection timed out");
  expect(silent.mock.lastCall![1]!.signal!.aborted).toBe(true);

  const visit = new AbortController();
  const read = fetchSceneAsset(stalled, { signal: visit.signal, onProgress: () => visit.abort() });
  await expect(read).rejects.toMatchObject({ name: "AbortError" });
  await expect.poll(() => closed).toHaveBeenCalledTimes(2);
});

test.each([
  { position: 1.4, order: "evening night day", first: { day: "evening" } },
  { position: 2, order: "night day evening", first: { day: "night", evening: "night" } },
  { position: -3, order: "day evening night", first: { evening: "day", night: "day" } },
])("at $position only the lighting around it holds back the first frame", async (expected) => {
  const states = ["day", "evening", "night"];
  const order: string[] = [];
  const shown: Record<string, string | undefined>[] = [];
  const note = (maps: Map<string, Map<string, string>>) =>
    shown.push(Object.fromEntries([...maps].map(([state, atlases]) => [state, atlases.get("a")])));
  await loadProgressiveBakedMaps({
    states,
    atlases: ["a"],
    position: expected.position,
    loadAtlas: (state) => {
      order.push(state);
      return state;
    },
    onInitial: note,
    onComplete: note,
  });
  const own = { day: "day", evening: "evening", night: "night" };
  expect(order.join(" ")).toBe(expected.order);
  expect(shown).toEqual([{ ...own, ...expected.first }, own]);
});
