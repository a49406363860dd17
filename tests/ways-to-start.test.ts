import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright";
import { afterAll, afterEach, beforeAll, expect, inject, test } from "vitest";
import type { WorldIndex } from "../sample-world/world-format.ts";
import { officialRooms } from "../src/mobile-opening/feed/official-rooms.ts";
import { touch } from "./harness/finger.ts";
import { plaza, waitForPlanet } from "./harness/room-page.ts";
import { keepScreenshot, openSite, type TestSite, waitForRoom } from "./harness/site.ts";

let site: TestSite;
beforeAll(async () => {
  site = await openSite();
});
// A planet that is left open goes on turning, at the cost of the next visit.
afterEach(() => site.endVisits());
afterAll(async () => {
  expect(site.errors).toEqual([]);
  await site.close();
});

const signIn = (page: Page) => page.locator("dialog.mobile-login-sheet");
const exit = (page: Page) => page.locator(".phone").getAttribute("data-startup-exit");
/** The layer behind the sign-in sheet tells for good whether it had a film. */
const hadFilm = async (page: Page) => {
  await signIn(page).waitFor();
  return (await page.locator(".dravenly-startup-landing[data-motion]").count()) === 1;
};

test("a tab that has seen the film is asked again at the photograph", async () => {
  const page = await site.visit("/app/", { withStartup: true, onPlanet: true });
  expect(await hadFilm(page)).toBe(true);
  await page.reload();
  expect(await hadFilm(page)).toBe(false);
  await page.keyboard.press("Escape");
  await waitForPlanet(page);
});

test("the first room's files come while the visitor still decides", async () => {
  const page = await site.visit("/app/", { withStartup: true });
  await signIn(page).waitFor();
  const asked = (pattern: string) =>
    page.waitForFunction((pattern) => {
      const names = performance.getEntriesByType("resource").map(({ name }) => name);
      return names.join(" ").match(pattern)?.[1];
    }, pattern);
  await asked("(scene.glb)");
  const publication = await (await asked("space-plaza/([0-9a-f-]{36})")).jsonValue();
  await page.keyboard.press("Escape");
  await waitForRoom(page, "ready");
  const shown = await page.locator("#viewport").getAttribute("data-room-id");
  const room = site.world.rows.find(({ publication_id }) => publication_id === publication);
  expect(shown).toBe(room?.public_share_id);
});

test.each([
  ["takes a visitor who still waits for a room", "loading", 1],
  ["leaves a visitor who looks at a room there", "ready", 0],
])(
  "the home screen never waits for the planet's script, which then %s",
  async (_, state, opened) => {
    const page = await site.visit("/oauth/google/callback/", { onPlanet: true });
    let send = () => {};
    const isSent = new Promise<void>((resolve) => {
      send = resolve;
    });
    await page.route(/hex-plaza-/, (route) => isSent.then(() => route.continue()));
    if (state === "loading") await page.route("**/scene.glb", () => {});
    await page.goto(`${site.origins.productWeb}/app/`, { waitUntil: "commit" });
    await page.locator('.phone[data-room-entry-ready="true"]').waitFor();
    await waitForRoom(page, state);
    send();
    await page.locator(".hex-plaza").waitFor({ state: "attached" });
    await page.waitForTimeout(1000);
    await expect.poll(() => plaza(page).count()).toBe(opened);
  },
);

test("a link's room is sent for before the 3D library has come", async () => {
  const { public_share_id: id } = site.world.rows[7]!;
  const page = await site.visit(`/app/?source=ruskel_tool&env=prod&id=${id}`, {
    withStartup: true,
    before: (tab) => tab.route("**/three-delivery-*.js", () => {}),
  });
  await page.waitForFunction(() =>
    performance.getEntriesByType("resource").some(({ name }) => name.endsWith("/scene.glb")),
  );
});

test("a room link plays the film and leads to its room, without a question", async () => {
  const world: WorldIndex = JSON.parse(
    readFileSync(join(inject("worldDir"), "index.json"), "utf8"),
  );
  const room = world.rows[7]!;
  const link = `/app/?source=ruskel_tool&env=prod&id=${room.public_share_id}`;
  const page = await site.visit(link, { withStartup: true, onPlanet: true });
  await waitForRoom(page, "ready");
  expect(await plaza(page).count()).toBe(0);
  expect(await page.locator("#roomTitle").textContent()).toBe(room.title);
  expect([await exit(page), await signIn(page).count()]).toEqual(["animated", 0]);
});

test("a link without a source leads to a room of the page's own catalogue", async () => {
  const { id, source } = officialRooms[1]!;
  const page = await site.visit(`/app/?id=${id}`);
  await waitForRoom(page, "ready");
  expect(await page.locator("#roomTitle").textContent()).toBe(source);
});

test("an invalid link says so behind the film", async () => {
  const page = await site.visit("/app/?source=ruskel_tool&id=broken", { withStartup: true });
  await waitForRoom(page, "invalid");
  expect(await page.locator("#loading").textContent()).toMatch(/\S/);
  // The home screen starts while the film still fades.
  await page.locator(".dravenly-startup").waitFor({ state: "detached" });
});

test("a link whose room has gone leads to the planet, and isn't met again at the next load", async () => {
  const gone = "0123456789abcdef".repeat(2);
  const page = await site.visit(`/app/?source=ruskel_tool&id=${gone}&kept=1`, { onPlanet: true });
  await waitForRoom(page, "error");
  await touch(page.locator("#homeNav"));
  await waitForPlanet(page);
  await page.reload();
  await waitForPlanet(page);
  expect(page.url()).toMatch(/\/app\/\?kept=1$/);
});

test("the phone shell's own intro and sign-in are taken over, not repeated", async () => {
  const page = await site.visit("about:blank", { withStartup: true, onPlanet: true });
  await page.addInitScript(() => {
    const handoff = { pendingLogin: () => true, take: () => true, theme: () => "night" };
    Object.assign(window, { __TOLVANE_INTRO_HANDOFF__: handoff });
  });
  await page.goto(`${site.origins.nativeApp}/mobile-opening/index.html`);
  expect(await hadFilm(page)).toBe(false);
  expect(await page.locator('.dravenly-startup-landing[data-theme="night"]').count()).toBe(1);
  await touch(signIn(page).locator("button").first());
  await waitForPlanet(page);
});

test("the mini-program's web view shows the film as images and asks nothing", async () => {
  const page = await site.visit("/app/?miniapp=3.12.0", { withStartup: true, onPlanet: true });
  await waitForPlanet(page);
  const filmStatus = await page.evaluate(() => {
    const loaded = performance.getEntriesByType("resource") as PerformanceResourceTiming[];
    return loaded.find(({ name }) => name.endsWith("/opening-film-v42.webp"))?.responseStatus;
  });
  expect(filmStatus).toBe(200);
  expect([await exit(page), await signIn(page).count()]).toEqual(["animated", 0]);
});

test("a later start in the mini-program has a cover of its own until the page is there", async () => {
  const page = await site.visit("/oauth/google/callback/", { onPlanet: true });
  const address = `${site.origins.productWeb}/app/?miniapp=3.12.0`;
  let send = () => {};
  const isSeen = new Promise<void>((resolve) => {
    send = resolve;
  });
  await page.route("**/marquil-home-delivery-*.js", (route) => isSeen.then(() => route.continue()));
  await page.goto(address, { waitUntil: "commit" });
  await page.locator("#mini-startup").waitFor();
  await keepScreenshot(page, "mini-startup");
  send();
  await waitForPlanet(page);
  await page.locator("#mini-startup").waitFor({ state: "detached" });
});

test("a sign-in window hands its code to the page that opened it, or says that it is too late", async () => {
  const state = "0123456789abcdef".repeat(2);
  const callback = "/oauth/wechat/callback/";
  const page = await site.visit("/oauth/google/callback/");
  expect(await page.locator("h1").textContent()).toBe("Returning to 曜汀Tolvane");
  const address = `${callback}?code=abc&state=${state}`;
  const message = await page.evaluate((address) => {
    window.open(address);
    return new Promise((heard) => window.addEventListener("message", ({ data }) => heard(data)));
  }, address);
  expect(message).toEqual({ type: "marquil:wechat-code", code: "abc", state });

  const alone = await site.visit(address);
  expect(alone.url()).toBe(site.origins.productWeb + callback);
  expect(await alone.locator("#status").textContent()).toContain("登录会话已失效");
});
