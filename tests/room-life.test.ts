import { isDeepStrictEqual } from "node:util";
import type { Page, Route } from "playwright";
import { expect, test } from "vitest";
import { touch } from "./harness/finger.ts";
import {
  data,
  loseContext,
  pretendHidden,
  setHidden,
  waitForHost,
  watchGpu,
} from "./harness/room-page.ts";
import { keepScreenshot, shareSite, site, type VisitOptions, waitForRoom } from "./harness/site.ts";

shareSite();

async function openRoom(options?: VisitOptions): Promise<Page> {
  const page = await site.visit("/app/", { unseen: true, ...options });
  await waitForRoom(page, "ready");
  return page;
}

/** Waits until `#viewport` says so, as in `[data-lighting="night_open_on"]`. */
const says = (page: Page, selector: string) => page.locator(`#viewport${selector}`).waitFor();

/** Goes to the day ("Home") or to the night ("End") and waits for the light. */
async function showTime(page: Page, key: "Home" | "End") {
  await page.locator("#timeSlider").press(key);
  await says(page, `[data-lighting-position="${key === "Home" ? 0 : 2}"]`);
}

/** Mean brightness of the room once it has faded in, 0 to 255. */
async function brightness(page: Page): Promise<number> {
  const twoFrames = () =>
    new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
  await page.evaluate(twoFrames);
  const clip = { x: 95, y: 300, width: 200, height: 200 };
  const picture = await page.screenshot({ clip, animations: "disabled" });
  return page.evaluate(async (bytes) => {
    const image = await createImageBitmap(new Blob([new Uint8Array(bytes)]));
    const context = new OffscreenCanvas(1, 1).getContext("2d")!;
    context.imageSmoothingQuality = "high";
    context.drawImage(image, 0, 0, 1, 1);
    const [red, green, blue] = context.getImageData(0, 0, 1, 1).data;
    return (red! + green! + blue!) / 3;
  }, Array.from(picture));
}

/** Counts WebGL calls from the moment on when a second has passed without any. */
async function watchAtRest(page: Page) {
  const counts = await watchGpu(page);
  const isAtRest = async () => {
    const before = await counts();
    await page.waitForTimeout(1000);
    return isDeepStrictEqual(await counts(), before);
  };
  await expect.poll(isAtRest).toBe(true);
  return watchGpu(page);
}

const setPanel = (page: Page, detail: unknown) =>
  page.evaluate((value) => {
    dispatchEvent(new CustomEvent("marquil:opening-panel", { detail: value }));
  }, detail);

/** A visitor who has not asked for a room yet, so that their requests can still be held. */
async function arrive() {
  const page = await site.visit("/oauth/google/callback/index.html", {
    savesData: true,
    unseen: true,
  });
  return { page, open: (query = "") => page.goto(`${site.origins.productWeb}/app/${query}`) };
}

/** Leaves the matching requests without an answer until `release` lets them and all others pass. */
async function hold(page: Page, url: string, matches = (_: Route) => true) {
  const held: Route[] = [];
  let isOpen = false;
  await page.route(url, (route) => {
    if (isOpen || !matches(route)) return route.continue();
    held.push(route);
  });
  return {
    asked: () => expect.poll(() => held.length).toBeGreaterThan(0),
    release() {
      isOpen = true;
      for (const route of held) route.continue().catch(() => {});
    },
  };
}

test("an ordinary start leads into a room in daylight, which turns dark at night", async () => {
  const page = await openRoom({ unseen: false });
  await showTime(page, "Home");
  const day = await brightness(page);
  await keepScreenshot(page, "room-day");
  await showTime(page, "End");
  expect(await brightness(page)).toBeLessThan(day * 0.8);
  await keepScreenshot(page, "room-night");
});

test("a room that nobody touches draws nothing", async () => {
  const page = await openRoom();
  await waitForHost(page);
  const counts = await watchAtRest(page);
  await page.locator("#viewport").press("ArrowLeft");
  await expect.poll(async () => (await counts()).draws).toBeGreaterThan(0);
});

test("a hidden page gives its atlases back and shows the same room again without a load", async () => {
  const page = await openRoom({ savesData: true });
  await waitForHost(page);
  const counts = await watchAtRest(page);
  const before = await data(page, "entryLoad");
  await setHidden(page, true);
  expect((await counts()).textures).toBeLessThan(0);
  expect(JSON.parse((await data(page, "atlasMemory"))!)).toMatchObject({ released: true });
  const requests = site.requests.length;
  await setHidden(page, false);
  await expect.poll(async () => (await counts()).textures).toBe(0);
  expect(await data(page, "loadState")).toBe("ready");
  expect(await data(page, "entryLoad")).toBe(before);
  expect(site.requests.slice(requests).filter((url) => url.includes(".glb"))).toEqual([]);
  // A light that was not shown before must still load.
  await showTime(page, "End");
});

test("a load that is interrupted by hiding the page starts again", async () => {
  const { page, open } = await arrive();
  const model = await hold(page, "**/*.glb");
  await open();
  await model.asked();
  await setHidden(page, true);
  model.release();
  await page.waitForTimeout(500);
  expect(await data(page, "loadState")).toBe("loading");
  await setHidden(page, false);
  await waitForRoom(page, "ready");
});

test("a page that was opened in the background waits to be looked at, without an error", async () => {
  const { page, open } = await arrive();
  await page.addInitScript(pretendHidden, true);
  await open();
  await says(page, '[data-room-warmup-stage="ready"]');
  await page.waitForTimeout(500);
  expect(await data(page, "loadState")).toBe("loading");
  await setHidden(page, false);
  await waitForRoom(page, "ready");
});

test("neither a step nor a hidden page loads a preview that has no files", async () => {
  const { page, open } = await arrive();
  const catalogue = await hold(page, "**/space-plaza/list");
  // A start without a room would soon open the planet over the step.
  await open(`?room=${site.world.rows[0]!.public_share_id}`);
  await waitForRoom(page, "loading");
  const title = () => page.locator("#roomTitle").textContent();
  const first = await title();
  await page.locator("#roomNavigation").press("ArrowDown");
  await expect.poll(title).not.toBe(first);
  await setHidden(page, true);
  await setHidden(page, false);
  await page.waitForTimeout(500);
  expect(await data(page, "loadState")).toBe("loading");
  catalogue.release();
  await waitForRoom(page, "ready");
});

test.each([
  ["a hidden page", setHidden],
  ["a panel", (page: Page, active: boolean) => setPanel(page, { active, retainScene: true })],
])("a shared room finds its neighbours although %s cut the search off", async (_, cover) => {
  const { page, open } = await arrive();
  const catalogue = await hold(page, "**/space-plaza/list");
  await open(`?source=ruskel_tool&env=prod&id=${site.world.rows[3]!.public_share_id}`);
  await says(page, '[data-load-state="ready"][data-feed-discovery="loading"]');
  await cover(page, true);
  catalogue.release();
  await cover(page, false);
  await says(page, `[data-total="${site.world.rows.length}"]`);
});

test("the room that the address names comes with the later page that lists it", async () => {
  const { page, open } = await arrive();
  const id = site.world.rows.at(-1)!.public_share_id;
  const isLater = (route: Route) => route.request().postDataJSON()?.page > 1;
  const later = await hold(page, "**/space-plaza/list", isLater);
  await open(`?room=${id}`);
  await says(page, '[data-total="50"]');
  later.release();
  await says(page, `[data-room-id="${id}"][data-load-state="ready"]`);
});

test("a page that is kept for the way back frees its room and loads it again", async () => {
  const page = await openRoom();
  const send = (type: string) =>
    page.evaluate(
      (name) => dispatchEvent(new PageTransitionEvent(name, { persisted: true })),
      type,
    );
  const model = await data(page, "model");
  const atlases = async () => JSON.parse((await data(page, "atlasMemory"))!);
  const { residentCount } = await atlases();
  await expect.poll(atlases).toMatchObject({ count: 3 * residentCount });
  await send("pagehide");
  expect(await atlases()).toMatchObject({ count: 0 });
  expect(await data(page, "model")).toBeUndefined();
  await send("pageshow");
  await says(page, `[data-model="${model}"][data-load-state="ready"]`);
});

test("a lost GPU context comes back by itself once, then by the visitor's hand", async () => {
  const page = await openRoom({ unseen: false });
  const retry = page.locator("#retryRoom");
  const light = await brightness(page);
  const restore = await loseContext(page);
  await waitForRoom(page, "error");
  expect(await retry.isDisabled()).toBe(true);
  expect(await retry.evaluate((button) => +getComputedStyle(button).opacity)).toBeLessThan(0.6);
  expect(await page.locator("#viewport canvas").isVisible()).toBe(false);
  // Neither a key nor a turned phone may bring the atlases back into a dead context.
  await page.locator("#viewport").press("ArrowLeft");
  await page.setViewportSize({ width: 400, height: 844 });
  await restore();
  await waitForRoom(page, "ready");
  expect(Math.abs((await brightness(page)) - light)).toBeLessThan(25);

  const restoreAgain = await loseContext(page);
  await waitForRoom(page, "error");
  await restoreAgain();
  await expect.poll(() => retry.isEnabled()).toBe(true);
  expect(await data(page, "loadState")).toBe("error");
  await touch(retry);
  await waitForRoom(page, "ready");
});

test("every room has a recovery of its own, also in the middle of its load", async () => {
  const page = await openRoom({ savesData: true });
  const restore = await loseContext(page);
  await waitForRoom(page, "error");
  await restore();
  await waitForRoom(page, "ready");
  const scene = await hold(page, "**/space-plaza/*-*");
  await touch(page.locator("#next"));
  await scene.asked();
  const restoreAgain = await loseContext(page);
  await waitForRoom(page, "error");
  scene.release();
  await restoreAgain();
  await waitForRoom(page, "ready");
});

test("a panel that frees the room gives it back as it was left", async () => {
  const page = await openRoom();
  await showTime(page, "End");
  const first = await data(page, "orbit");
  await page.locator("#viewport").press("ArrowLeft");
  await expect.poll(() => data(page, "orbit")).not.toBe(first);
  const turned = await data(page, "orbit");
  await setPanel(page, true);
  expect(JSON.parse((await data(page, "drawingBuffer"))!)).toMatchObject({ suspended: true });
  await setPanel(page, false);
  await says(page, '[data-load-state="ready"][data-lighting-position="2"]');
  expect(await data(page, "orbit")).toBe(turned);
});

test("a room that loads behind a panel is not built again when the panel closes", async () => {
  const { page, open } = await arrive();
  const model = await hold(page, "**/*.glb");
  await open();
  await says(page, "[data-room-id]");
  await model.asked();
  await setPanel(page, { active: true, retainScene: true });
  model.release();
  await says(page, '[data-load-state="ready"][data-entry-load-status="deferred"]');
  const warmup = await data(page, "roomWarmup");
  await setPanel(page, false);
  await says(page, '[data-entry-load-status="ready"][data-lighting-ready="true"]');
  expect(await data(page, "roomWarmup")).toBe(warmup);
});

test("a panel that opens in the middle of a load gives the room back when it closes", async () => {
  const { page, open } = await arrive();
  const model = await hold(page, "**/*.glb");
  await open();
  await model.asked();
  const panel = (detail: unknown) => setPanel(page, detail);
  await panel(true);
  model.release();
  await says(page, '[data-scene-ownership="released"]');
  await page.waitForTimeout(500);
  expect(await data(page, "model")).toBeUndefined();
  await panel(false);
  await waitForRoom(page, "ready");
  await panel({ active: true, retainScene: true });
  await says(page, '[data-scene-ownership="retained"]');
  await panel(false);
  await waitForRoom(page, "ready");
  expect(await page.locator(".phone").evaluate((phone) => (phone as HTMLElement).inert)).toBe(
    false,
  );
});

test("the answer for a room that was left changes nothing", async () => {
  // What had been fetched ahead would not be asked for.
  const page = await openRoom({ savesData: true });
  const answers: (() => void)[] = [];
  const details = /space-plaza\/[0-9a-f-]{36}/;
  await page.route(details, async (route) => {
    await new Promise<void>((resolve) => answers.push(resolve));
    await route.continue().catch(() => {});
  });
  const next = async () => {
    const before = await data(page, "roomId");
    await touch(page.locator("#next"));
    await expect.poll(() => data(page, "roomId")).not.toBe(before);
  };
  await next();
  await expect.poll(() => answers.length).toBeGreaterThan(0);
  await next();
  const last = await data(page, "roomId");
  await page.unroute(details);
  for (const answer of answers) answer();
  await waitForRoom(page, "ready");
  const model = await data(page, "model");
  await page.waitForTimeout(500);
  expect(await data(page, "roomId")).toBe(last);
  expect(await data(page, "model")).toBe(model);
});

test("a model that can't be read offers a retry that reads it again", async () => {
  site.faults.add(".glb", "cut", 1);
  const page = await site.visit("/app/", { unseen: true });
  await waitForRoom(page, "error");
  await touch(page.locator("#retryRoom"));
  await waitForRoom(page, "ready");
});

test("an incomplete light shows the room all the same, and its retry completes it", async () => {
  const restore = site.faults.add(/atlas_0/, 500);
  const page = await openRoom();
  const retry = page.locator("#retryLighting");
  await retry.waitFor();
  restore();
  await touch(retry);
  await says(page, '[data-lighting-ready="true"][data-load-state="ready"]');
  await retry.waitFor({ state: "hidden" });
});
