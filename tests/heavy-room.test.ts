import type { Page } from "playwright";
import { expect, test } from "vitest";
import { shareSite, site, waitForRoom } from "./harness/site.ts";

/** 800,000 triangles in a model of 16 MB. */
shareSite({ heavyRoom: {} });

test("a heavy model that breaks off halfway goes on from there at a retry", async () => {
  const [row] = site.world.rows;
  const model = site.world.results[row.publication_id].model_url;
  site.faults.add(model, "cut", 1);
  const ranges: string[] = [];
  const before = async (page: Page) =>
    page.on("request", (request) => {
      if (request.url() === model) ranges.push(request.headers().range ?? "all");
    });
  const page = await site.visit(`/app/?room=${row.public_share_id}`, { savesData: true, before });
  await waitForRoom(page, "error");
  await page.locator("#retryRoom").click();
  await waitForRoom(page, "ready");
  expect(ranges).toEqual(["all", expect.stringMatching(/^bytes=\d{7}-$/)]);
});
