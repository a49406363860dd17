import { afterEach, beforeEach, expect, test } from "vitest";
import { keepScreenshot, openSite, type TestSite, waitForRoom } from "./harness/site.ts";

let site: TestSite;
beforeEach(async () => {
  site = await openSite();
});
afterEach(() => site.close());

test("a first visit shows the launch film, asks who comes, and leads a guest into a room", async () => {
  const page = await site.visit("/app/", { withStartup: true });
  await page.locator(".dravenly-startup").waitFor();
  await keepScreenshot(page, "startup-film");
  await page.locator("dialog.mobile-login-sheet").waitFor();
  await keepScreenshot(page, "startup-sign-in");
  await page.locator("dialog.mobile-login-sheet button").last().click();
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
