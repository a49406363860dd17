import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright";
import { afterAll, beforeAll, expect, inject, test } from "vitest";
import type { WorldIndex } from "../sample-world/world-format.ts";
import { data, waitForHost, watchGpu } from "./harness/room-page.ts";
import { openSite, type TestSite, waitForRoom } from "./harness/site.ts";

const MIB = 1024 * 1024;
/** A fifth of what this phone offers is for rooms, which is less than fifty of them need. */
const DISK = 20 * MIB;
/** Files kept at hand take 32 MiB; the rest is the page itself and the room on screen. */
const HEAP = 48 * MIB;

let site: TestSite;
let worldDir: string;
beforeAll(async () => {
  worldDir = await mkdtemp(join(tmpdir(), "own-files-"));
  await separateRooms(inject("worldDir"), worldDir);
  site = await openSite({ worldDir });
});
afterAll(async () => {
  await site.close();
  await rm(worldDir, { recursive: true });
});

/** Gives every row of the catalogue files of its own, as in the real one. */
async function separateRooms(from: string, to: string): Promise<void> {
  const index: WorldIndex = JSON.parse(await readFile(join(from, "index.json"), "utf8"));
  for (const [number, { publication_id }] of index.rows.entries()) {
    const result = JSON.stringify(index.results[publication_id]);
    const shared = /\/room-bake-compute\/\w+\/\w+/.exec(result)![0];
    const own = shared + number.toString(16);
    index.results[publication_id] = JSON.parse(result.replaceAll(shared, own));
    await mkdir(join(to, "store", own), { recursive: true });
    for (const file of await readdir(join(from, "store", shared))) {
      const [source, copy] = [join(from, "store", shared, file), join(to, "store", own, file)];
      if (!file.endsWith(".json")) await symlink(source, copy);
      else await writeFile(copy, (await readFile(source, "utf8")).replaceAll(shared, own));
    }
  }
  await writeFile(join(to, "index.json"), JSON.stringify(index));
}

const storedBytes = (page: Page) =>
  page.evaluate(async () => {
    const store = await caches.open("marquil-opening-public-assets-v1");
    const files = await Promise.all((await store.keys()).map((request) => store.match(request)));
    const blobs = await Promise.all(files.flatMap((file) => file?.blob() ?? []));
    return blobs.reduce((sum, { size }) => sum + size, 0);
  });

test("fifty rooms swiped through stay within their bounds on the GPU, in memory and on the disk", async () => {
  const page = await site.visit("/oauth/google/callback/index.html");
  await page.addInitScript((quota) => {
    StorageManager.prototype.estimate = async () => ({ quota });
  }, DISK * 5);
  await page.goto(`${site.origins.productWeb}/app/`);
  await waitForRoom(page, "ready");
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Performance.enable");

  const touch = (type: "touchStart" | "touchMove" | "touchEnd", y?: number) =>
    devtools.send("Input.dispatchTouchEvent", {
      type,
      touchPoints: y === undefined ? [] : [{ x: 250, y }],
    });
  const swipe = async () => {
    const before = await data(page, "roomId");
    // Between the clock and the music button.
    await touch("touchStart", 650);
    for (let y = 630; y >= 450; y -= 20) await touch("touchMove", y);
    await touch("touchEnd");
    await expect.poll(() => data(page, "roomId")).not.toBe(before);
  };
  /** The rooms of one kind need as much of the GPU as each other. */
  const swipeToKind = async (kind: string) => {
    do {
      await swipe();
      await waitForRoom(page, "ready");
    } while (!(await data(page, "model"))!.includes(kind));
  };
  const measure = async () => {
    await devtools.send("HeapProfiler.collectGarbage");
    const { metrics } = await devtools.send("Performance.getMetrics");
    const heap: { usedSize: number; backingStorageSize?: number } =
      await devtools.send("Runtime.getHeapUsage");
    return {
      listeners: metrics.find(({ name }) => name === "JSEventListeners")!.value,
      heap: heap.usedSize + heap.backingStorageSize!,
    };
  };

  // Every kind once, so that what is kept for good is there.
  const kinds = site.world.rooms.map(({ root }) => root.slice(0, -1));
  for (const kind of kinds) await swipeToKind(kind);
  await waitForHost(page);
  const gpu = await watchGpu(page);
  const { listeners } = await measure();
  for (let room = 1; room <= 50; room++) {
    await swipe();
    // Some rooms are left before they are there.
    if (room % 3) await waitForRoom(page, "ready");
  }
  await swipeToKind(kinds.at(-1)!);
  await page.waitForTimeout(1000);
  expect(await gpu()).toMatchObject({ textures: 0, buffers: 0, framebuffers: 0 });
  const after = await measure();
  // What each swipe left would add up to fifty at least; a few come and go by themselves.
  expect(after.listeners).toBeLessThan(listeners + 10);
  expect(after.heap).toBeLessThan(HEAP);
  const stored = await storedBytes(page);
  expect(stored).toBeGreaterThan(DISK / 2);
  expect(stored).toBeLessThanOrEqual(DISK);
  expect(site.errors).toEqual([]);
}, 240_000);
