import { afterAll, beforeAll, expect, test } from "vitest";
import { driveFrames } from "./harness/driven-frames.ts";
import { data } from "./harness/room-page.ts";
import { keepScreenshot, openSite, type TestSite } from "./harness/site.ts";

let site: TestSite;
beforeAll(async () => {
  site = await openSite({ residents: true });
});
afterAll(() => site.close());

const dot = (kind: string) => `.home-affordance--${kind}:not([hidden])`;
const label = (text: string) => `.furniture-panel-label[data-ui-text="${text}"]`;

test("dots have the resident sit and then water, which is recorded once although its answer is lost", {
  timeout: 180_000,
}, async () => {
  const page = await site.visit(`/app/?room=${site.world.rows[0].public_share_id}`, {
    savesData: true,
  });
  const asked: string[] = [];
  page.on("request", (request) => {
    if (request.url().includes("/space-interactions/"))
      asked.push(request.url().split("/").at(-1)!);
  });
  await page.locator(dot("sofa")).waitFor();
  await page.evaluate(() => {
    localStorage.setItem("sample-account", "signed-in");
    dispatchEvent(new StorageEvent("storage", { key: "sample-account" }));
  });
  await page.locator(dot("sofa")).waitFor();
  const frames = await driveFrames(page);

  await page.locator(dot("sofa")).press("Enter");
  await frames.until(label("走过去"));
  await frames.until(label("放松中"));
  await frames.until(dot("plant"));
  expect(await page.locator(dot("sofa")).count()).toBe(0);

  site.faults.add(/POST \S+\/water/, "cut", 1);
  await page.locator(dot("plant")).first().press("Enter");
  await frames.until(label("浇好了"));
  await frames.until('[data-furniture-watering-record="recorded"]');
  await keepScreenshot(page, "furniture-watered");
  expect(asked).toEqual(["surfaces", "water", "lookup"]);

  await page.touchscreen.tap(380, 40);
  await frames.until('.phone[data-furniture-active="false"]');
  await frames.until(dot("sofa"));
  expect(JSON.parse((await data(page, "presenceFurnitureExit"))!)).toEqual({ status: "accepted" });
  expect(site.errors).toEqual([]);
});
