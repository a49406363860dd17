import type { Page, Request, Route } from "playwright";
import { expect, test } from "vitest";
import { ACCOUNT_HEADER, SAMPLE_USER_ID } from "../sample-world/account-shell/account-service.ts";
import { driveFrames } from "./harness/driven-frames.ts";
import { touchAt } from "./harness/finger.ts";
import { data, setAccount } from "./harness/room-page.ts";
import { keepScreenshot, shareSite, site } from "./harness/site.ts";

shareSite({ residents: true });

const dot = (kind: string) => `.home-affordance--${kind}:not([hidden])`;
const label = (text: string) => `.furniture-panel-label[data-ui-text="${text}"]`;

/** Sends a write of the page's once more, and answers its receipt. */
const repeat = (page: Page, request: Request) =>
  page.evaluate(async ({ url, ...init }) => (await (await fetch(url, init)).json()).data, {
    url: request.url(),
    method: "POST",
    body: request.postData(),
    headers: { "content-type": "application/json", [ACCOUNT_HEADER]: SAMPLE_USER_ID },
  });

test("dots have the resident sit and water, which is recorded once whatever befalls the request", async () => {
  const page = await site.visit(`/app/?room=${site.world.rows[0].public_share_id}`, {
    savesData: true,
  });
  const asked: string[] = [];
  page.on("request", (request) => {
    if (request.url().includes("/space-interactions/"))
      asked.push(request.url().split("/").at(-1)!);
  });
  await page.locator(dot("sofa")).waitFor();
  await setAccount(page, "signed-in");
  await page.locator(dot("sofa")).waitFor();
  const frames = await driveFrames(page);

  await page.locator(dot("sofa")).press("Enter");
  await frames.until(label("走过去"));
  await frames.until(label("放松中"));
  // Escape closes the songs that lie over the sofa, and not the sofa with them.
  await page.evaluate(() => {
    const detail = { kind: "human" };
    dispatchEvent(new CustomEvent("marquil:interact-companion", { detail }));
  });
  await page.locator('.npc-card [data-control="dances"]').press("Enter");
  await page.locator(".home-dance-picker").press("Escape");
  await frames.play(30);
  expect(await page.locator(".furniture-panel-back:focus").count()).toBe(1);
  await frames.until(dot("plant"));
  expect(await page.locator(dot("sofa")).count()).toBe(0);

  site.faults.add(/POST \S+\/water/, "cut", 1);
  const firstWrite = page.waitForRequest(/\/water$/, { timeout: 0 });
  await page.locator(dot("plant")).first().press("Enter");
  expect(await page.locator(".furniture-panel-back:focus").count()).toBe(1);
  await frames.until(label("浇好了"));
  await frames.until('[data-furniture-watering-record="recorded"]');
  await keepScreenshot(page, "furniture-watered");
  expect(asked).toEqual(["surfaces", "water", "lookup"]);
  expect(await repeat(page, await firstWrite)).toMatchObject({ revision: 1, replayed: true });

  await touchAt(page, 380, 40);
  await frames.until('.phone[data-furniture-active="false"]');
  await frames.until(dot("sofa"));
  expect(JSON.parse((await data(page, "presenceFurnitureExit"))!)).toEqual({ status: "accepted" });

  // The visitor signs out while the second watering is on its way to the service.
  asked.length = 0;
  await page.route(/\/water$/, (route) => setAccount(page, "").then(() => route.continue()), {
    times: 1,
  });
  const secondAnswer = page.waitForResponse(/\/water$/, { timeout: 0 });
  await page.locator(dot("plant")).first().press("Enter");
  await frames.until('.phone[data-furniture-active="false"]');
  const answer = await secondAnswer;
  await frames.until(dot("sofa"));
  expect([answer.status(), asked]).toEqual([200, ["surfaces", "water"]]);
  expect(await repeat(page, answer.request())).toMatchObject({ revision: 2, replayed: true });
});

test("dots whose code is lost on the way come by themselves once the line is back", async () => {
  const lost: string[] = [];
  const lose = (route: Route) => {
    lost.push(route.request().resourceType());
    return route.abort();
  };
  const page = await site.visit(`/app/?room=${site.world.rows[0].public_share_id}`, {
    savesData: true,
    unseen: true,
    before: (tab) => tab.route("**/furniture-controller-*.js", lose, { times: 2 }),
  });
  await page.locator(dot("sofa")).waitFor();
  // Many browsers never ask again for a module that they failed to get as a script.
  expect(lost).toEqual(["fetch", "fetch"]);
});
