import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { afterEach, beforeEach, expect, inject, test } from "vitest";
import { gzippedKilobytes } from "../build/commands/size.ts";
import { inlineScripts } from "../build/content-security-policy.ts";
import { touch } from "./harness/finger.ts";
import { waitForPlanet } from "./harness/room-page.ts";
import { keepScreenshot, openSite, type TestSite, waitForRoom } from "./harness/site.ts";

let site: TestSite;
beforeEach(async () => {
  site = await openSite();
});
afterEach(() => site.close());

test("a first visit shows the launch film, asks who comes, and lands a guest on the planet", async () => {
  const page = await site.visit("/app/", { withStartup: true, onPlanet: true });
  await page.locator(".dravenly-startup").waitFor();
  await keepScreenshot(page, "startup-film");
  await page.locator("dialog.mobile-login-sheet").waitFor();
  await keepScreenshot(page, "startup-sign-in");
  await touch(page.locator("dialog.mobile-login-sheet button").last());
  await waitForPlanet(page);
  await keepScreenshot(page, "startup-planet");
  await touch(page.locator(".hex-back"));
  await waitForRoom(page, "ready");
  expect(site.errors).toEqual([]);
});

test("a later visit opens its room with one read of the list's first page", async () => {
  const page = await site.visit("/app/?from=test");
  await waitForRoom(page, "ready");
  expect(page.url()).toBe(`${site.origins.productWeb}/app/?from=test`);
  const first = site.requests.filter((request) => /space-plaza\/list .*"page":1,/.test(request));
  expect(first).toHaveLength(1);
  expect(site.errors).toEqual([]);
});

const room = '#viewport[data-load-state="ready"]';
const plate = '#tolvane-opening-gate[data-state="failed"] button';

test.each([
  ["its stylesheet", "opening-delivery-", plate],
  ["its start-up", "startup-entry-delivery-", plate],
  ["its home screen", "marquil-home-delivery-", plate],
  ["its planet", /hex-plaza-/, room],
  ["its text runtime", "mobile-i18n.js", `html[lang="de-DE"] ${room}`],
  ["the texts of its language", /de-DE-[\w-]+\.js/, `html[lang="en-US"] ${room}`],
  ["the account product", "opening-shell.js", room],
  ["the list of rooms", "space-plaza/list", "#retryRoom"],
  ["a room's files", "/room-bake-compute/", "#retryRoom"],
])("a page that loses %s leaves its visitor something to use", async (_, address, usable) => {
  site.faults.add(address, 404);
  const page = await site.visit("/app/", { locale: "de-DE" });
  await page.locator(usable).waitFor();
});

test("a first visit without films, pictures and their library still leads into a room", async () => {
  site.faults.add(/\/motion\/|\/mobile-assets\/|\/startup-art\//, 404);
  const page = await site.visit("/app/", { withStartup: true });
  await touch(page.locator("dialog.mobile-login-sheet button").last());
  await page.locator(".dravenly-startup-landing").waitFor({ state: "detached" });
  await waitForRoom(page, "ready");
  expect(String(site.requests)).toContain("/startup-art/");
  expect(site.errors).toEqual([]);
});

test.each([
  ["/app/", "#tolvane-opening-gate", room],
  ["/mobile.html", "#marquil-boot", "#app"],
])(
  "a script that stalls leaves %s with a sentence and a button that helps",
  async (path, panel, usable) => {
    const mend = site.faults.add("mobile-i18n.js", "stall");
    const page = await site.visit("about:blank", { locale: "de-DE" });
    await page.goto(site.origins.productWeb + path, { waitUntil: "commit" });
    await page.locator(`${panel} button`).waitFor();
    expect(await page.locator(`${panel} p`).textContent()).toBe("Dein Raum wird geöffnet…");
    mend();
    await touch(page.locator(`${panel} button`));
    await page.locator(usable).waitFor();
  },
);

test("the first picture needs less than 352 kB of script, gzipped", async () => {
  const read = (path: string) => readFileSync(join(inject("siteDir"), path), "utf8");
  // The resident's scripts aren't asked for yet.
  const late = /<template data-scripts="presence">.*?<\/template>/;
  const markup = read("app/index.html").replace(late, "");
  const scripts = new Map([["inline", inlineScripts(markup).join("\n")]]);
  const page = await site.visit("/oauth/google/callback/", { onPlanet: true });
  // What the page doesn't name itself never arrives, and the account product brings its own.
  await page.route("**/*.js", (route) => {
    const { pathname } = new URL(route.request().url());
    if (!markup.includes(basename(pathname)) || pathname === "/assets/opening-shell.js") return;
    scripts.set(pathname, read(pathname));
    return route.continue();
  });
  await page.goto(`${site.origins.productWeb}/app/`, { waitUntil: "commit" });
  await waitForPlanet(page);
  const total = [...scripts.values()].reduce((sum, script) => sum + gzippedKilobytes(script), 0);
  expect([...scripts.keys()].join()).toContain("/three-delivery-");
  expect(total).toBeLessThan(352);
});
