import type { Page } from "playwright";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { data, watchGpu } from "./harness/room-page.ts";
import {
  keepScreenshot,
  openSite,
  type TestSite,
  type VisitOptions,
  waitForRoom,
} from "./harness/site.ts";

let site: TestSite;
beforeAll(async () => {
  site = await openSite();
});
afterEach(async () => {
  await site.endVisits();
  site.faults.clear();
  expect(site.errors.splice(0)).toEqual([]);
});
afterAll(() => site.close());

async function openRoom(options?: VisitOptions): Promise<Page> {
  const page = await site.visit("/app/", options);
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
  await page.waitForTimeout(500);
  const picture = await page.screenshot({ clip: { x: 95, y: 300, width: 200, height: 200 } });
  return page.evaluate(async (bytes) => {
    const image = await createImageBitmap(new Blob([new Uint8Array(bytes)]));
    const context = new OffscreenCanvas(1, 1).getContext("2d")!;
    context.imageSmoothingQuality = "high";
    context.drawImage(image, 0, 0, 1, 1);
    const [red, green, blue] = context.getImageData(0, 0, 1, 1).data;
    return (red! + green! + blue!) / 3;
  }, Array.from(picture));
}

/** Headless pages are never hidden by themselves. */
function setHidden(page: Page, hidden: boolean): Promise<void> {
  return page.evaluate((value) => {
    const define = (name: string, get: () => unknown) =>
      Object.defineProperty(document, name, { configurable: true, get });
    define("hidden", () => value);
    define("visibilityState", () => (value ? "hidden" : "visible"));
    document.dispatchEvent(new Event("visibilitychange"));
  }, hidden);
}

/** Takes the GPU context away, as a phone short of memory does; the result gives it back. */
async function loseContext(page: Page): Promise<() => Promise<void>> {
  const extension = await page.locator("#viewport canvas").evaluateHandle((canvas) => {
    const gl = (canvas as HTMLCanvasElement).getContext("webgl2")!;
    const lose = gl.getExtension("WEBGL_lose_context")!;
    lose.loseContext();
    return lose;
  });
  return () => extension.evaluate((lose) => lose.restoreContext());
}

test("an ordinary start leads into a room in daylight, which turns dark at night", async () => {
  const page = await openRoom();
  await showTime(page, "Home");
  const day = await brightness(page);
  await keepScreenshot(page, "room-day");
  await showTime(page, "End");
  expect(await brightness(page)).toBeLessThan(day * 0.8);
  await keepScreenshot(page, "room-night");
});

test("a room that nobody touches draws nothing", async () => {
  const page = await openRoom();
  await page.waitForTimeout(1500);
  const counts = await watchGpu(page);
  await page.waitForTimeout(1000);
  expect((await counts()).draws).toBe(0);
  await page.locator("#viewport").press("ArrowLeft");
  await expect.poll(async () => (await counts()).draws).toBeGreaterThan(0);
});

test("a hidden page gives its atlases back and shows the same room again without a load", async () => {
  const page = await openRoom();
  const before = await data(page, "entryLoad");
  const counts = await watchGpu(page);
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
  const page = await site.visit("/app/");
  await says(page, '[data-load-state="loading"]');
  await setHidden(page, true);
  await page.waitForTimeout(500);
  expect(await data(page, "loadState")).toBe("loading");
  await setHidden(page, false);
  await waitForRoom(page, "ready");
});

test("a lost GPU context comes back by itself once, then by the visitor's hand", async () => {
  const page = await openRoom();
  const retry = page.locator("#retryRoom");
  const light = await brightness(page);
  const restore = await loseContext(page);
  await waitForRoom(page, "error");
  expect(await retry.isDisabled()).toBe(true);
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
  await retry.click();
  await waitForRoom(page, "ready");
});

test("a panel that opens in the middle of a load gives the room back when it closes", async () => {
  const page = await site.visit("/app/");
  await says(page, '[data-load-state="loading"]');
  const panel = (detail: unknown) =>
    page.evaluate((value) => {
      dispatchEvent(new CustomEvent("marquil:opening-panel", { detail: value }));
    }, detail);
  await panel(true);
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
  const page = await openRoom();
  const answers: (() => void)[] = [];
  const details = /space-plaza\/[0-9a-f-]{36}/;
  await page.route(details, async (route) => {
    await new Promise<void>((resolve) => answers.push(resolve));
    await route.continue().catch(() => {});
  });
  const next = async () => {
    const before = await data(page, "roomId");
    await page.locator("#next").click();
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
  const page = await site.visit("/app/");
  await waitForRoom(page, "error");
  await page.locator("#retryRoom").click();
  await waitForRoom(page, "ready");
});

test("an incomplete light shows the room all the same, and its retry completes it", async () => {
  const restore = site.faults.add(/atlas_0/, 500);
  const page = await openRoom();
  const retry = page.locator("#retryLighting");
  await retry.waitFor();
  restore();
  await retry.click();
  await says(page, '[data-lighting-ready="true"][data-load-state="ready"]');
  await retry.waitFor({ state: "hidden" });
});
