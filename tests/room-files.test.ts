import type { Page } from "playwright";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { touch } from "./harness/finger.ts";
import { told } from "./harness/resident-page.ts";
import { data } from "./harness/room-page.ts";
import { openSite, type TestSite, waitForRoom } from "./harness/site.ts";

let site: TestSite;
let address: string;
/** Where the shown room's files are. */
let root: string;
beforeAll(async () => {
  site = await openSite();
  const [row] = site.world.rows;
  address = `/app/?room=${row!.public_share_id}`;
  root = new URL(".", site.world.results[row!.publication_id]!.model_url).href;
});
beforeEach(() => site.requests.splice(0));
afterEach(async () => {
  site.faults.clear();
  await site.endVisits();
});
afterAll(() => site.close());

/** The model and the atlases that were asked for since the last call. */
const askedFor = () =>
  site.requests
    .splice(0)
    .filter((request) => request.startsWith(`GET ${root}`) && /scene|atlas/.test(request))
    .map((request) => request.slice(`GET ${root}`.length));

const storedFiles = (page: Page) =>
  page.evaluate(async (folder) => {
    const store = await caches.open("marquil-opening-public-assets-v1");
    const urls = (await store.keys()).map(({ url }) => url);
    return urls.filter((url) => url.startsWith(folder)).map((url) => url.slice(folder.length));
  }, root);

test("a second visit asks for no model and no atlas again, unless its copy is damaged", async () => {
  // Where requests pass through the test, the browser keeps no pictures of its own.
  const page = await site.visit(address, {
    unseen: true,
    before: (tab) => tab.route(`${root}*atlas*`, (route) => route.continue()),
  });
  await waitForRoom(page, "ready");
  const room = site.world.rooms.find((one) => root.endsWith(one.root))!;
  const files = room.files.filter((file) => /scene|atlas/.test(file)).sort();
  // The lights of the other hours follow once the room is shown.
  await expect.poll(async () => (await storedFiles(page)).sort()).toEqual(files);
  expect(askedFor().sort()).toEqual(files);
  await page.reload();
  await waitForRoom(page, "ready");
  expect(askedFor()).toEqual([]);

  await page.evaluate(async (url) => {
    const store = await caches.open("marquil-opening-public-assets-v1");
    const { headers } = (await store.match(url))!;
    await store.put(url, new Response("half a mod", { headers }));
  }, `${root}scene.glb`);
  await page.reload();
  await waitForRoom(page, "ready");
  expect(askedFor()).toEqual(["scene.glb"]);
});

test("a page sent in place of an atlas spoils one visit, not every later one", async () => {
  const page = await site.visit("/oauth/google/callback/index.html", { unseen: true });
  const atlases = `${root}*atlas*`;
  const headers = { "access-control-allow-origin": "*" };
  await page.route(atlases, (route) => route.fulfill({ body: "<html>", headers }));
  await page.goto(new URL(address, site.origins.productWeb).href);
  await waitForRoom(page, "ready");
  await page.locator("#retryLighting").waitFor();
  await page.unroute(atlases);
  await page.reload();
  await page.locator('#viewport[data-lighting-ready="true"]').waitFor();
});

/** A worker that ended before its script came counts as a request that never ends. */
async function untilQuiet() {
  let known = -1;
  const isQuiet = () => known === (known = site.requests.length);
  await expect.poll(isQuiet, { interval: 1000 }).toBe(true);
}

test("a hotel's page in place of the next room's files is not kept for the swipe", async () => {
  const others = new RegExp(`^GET (?!${root}).*(scene\\.glb|atlas)`);
  const repair = site.faults.add(others, "hotel");
  const page = await site.visit(address, { unseen: true });
  await waitForRoom(page, "ready");
  await expect
    .poll(async () => {
      // Rooms of the same kind have the same files, which are here already.
      const { completed, queued } = await told(page, "prefetch");
      if (completed?.length && !queued.length) await touch(page.locator("#next"));
      return site.requests.some((request) => others.test(request));
    })
    .toBe(true);
  await untilQuiet();
  const first = await data(page, "roomId");
  repair();
  await touch(page.locator("#next"));
  const next = `#viewport:not([data-room-id="${first}"])[data-load-state="ready"]`;
  await page.locator(`${next}[data-lighting-ready="true"]`).waitFor();
});

test("the next room's company is fetched ahead though the resident's code comes late", async () => {
  const code = "**/room-presence-*.js";
  const hold = (tab: Page) => tab.route(code, () => {});
  const page = await site.visit(address, { unseen: true, before: hold });
  const prefetch = () => told(page, "prefetch");
  await expect.poll(async () => (await prefetch())?.stage).toBe("companions");
  await page.unroute(code);
  await expect.poll(async () => (await prefetch()).completed).not.toEqual([]);
});

test("a hotel's page in place of the model fails in our own words, and a retry gets past it", async () => {
  site.faults.add(`${root}scene.glb`, "hotel", 1);
  const page = await site.visit(address, { savesData: true, unseen: true });
  await waitForRoom(page, "error");
  expect(await page.locator("#loading").textContent()).toBe("空间暂时无法加载，请重试");
  await touch(page.locator("#retryRoom"));
  await waitForRoom(page, "ready");
});

test("a hotel's page kept in place of a room's documents is got past without a retry", async () => {
  const documents = ["results.json", "manifest.json", "bindings.json"];
  for (const name of documents) site.faults.add(`${root}${name}`, "hotel", 1);
  const page = await site.visit(address, { savesData: true, unseen: true });
  await waitForRoom(page, "ready");
});

test("a model with a wrong byte is shown, and downloaded anew at the next visit only", async () => {
  site.faults.add(`${root}scene.glb`, "flip", 1);
  const page = await site.visit(address, { savesData: true, unseen: true });
  await waitForRoom(page, "ready");
  expect(askedFor()).toContain("scene.glb");
  await page.reload();
  await waitForRoom(page, "ready");
  expect(askedFor()).toContain("scene.glb");
  await expect.poll(() => storedFiles(page)).toContain("scene.glb");
  await page.reload();
  await waitForRoom(page, "ready");
  expect(askedFor()).not.toContain("scene.glb");
});
