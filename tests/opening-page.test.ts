import { afterAll, beforeAll, expect, test } from "vitest";
import { keepScreenshot, openSite, type TestSite } from "./harness/site.ts";

let site: TestSite;
beforeAll(async () => {
  site = await openSite();
});
afterAll(() => site.close());

test("the stable entry opens without an error and reads the first page of rooms once", async () => {
  const page = await site.visit("/app/");
  await page.waitForFunction(() => document.documentElement.dataset.openingRead);
  expect(new URL(page.url()).pathname).toBe("/app/");
  const lists = site.requests.filter((request) => request.includes("/space-plaza/list"));
  expect(lists).toEqual([`POST ${site.origins.cnProductionApi}/tolvane/api/v1/space-plaza/list`]);
  expect(site.errors).toEqual([]);
  await keepScreenshot(page, "opening-phone");
});
