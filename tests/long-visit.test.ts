import type { Page } from "playwright";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type DrivenFrames, driveFrames } from "./harness/driven-frames.ts";
import { touch, touchAt } from "./harness/finger.ts";
import { told } from "./harness/resident-page.ts";
import { data, enterBySearch, waitForPlanet } from "./harness/room-page.ts";
import { keepScreenshot, openSite, type TestSite } from "./harness/site.ts";

let site: TestSite;
beforeAll(async () => {
  site = await openSite({ residents: true, pets: true });
});
afterAll(() => site.close());

const PATIENT = { timeout: 300_000 };
const INHABITED = '#viewport[data-load-state="ready"][data-presence="ready"]';
/** On a phone's screen, in the first room. */
const FLOOR = [205, 505] as const;

interface Visit {
  page: Page;
  frames: DrivenFrames;
}

const room = () => site.world.rows[0];
const press = (page: Page, name: string) =>
  touch(page.getByRole("button", { name, exact: true }).first());

/** Lets frames pass until the answer is the expected one, however long the network takes. */
const playing = <T>({ frames }: Visit, read: () => Promise<T>) =>
  expect.poll(() => frames.play(15).then(read), PATIENT);
const see = (visit: Visit, selector: string) =>
  playing(visit, async () => (await visit.page.locator(selector).count()) > 0 || selector).toBe(
    true,
  );

async function arriveThroughFilmPlanetAndSearch(): Promise<Visit> {
  const page = await site.visit("/app/", { withStartup: true, onPlanet: true, savesData: true });
  page.setDefaultTimeout(PATIENT.timeout);
  await touch(page.locator("dialog.mobile-login-sheet button").last());
  await page.locator('.phone[data-startup-exit="login"]').waitFor();
  await waitForPlanet(page);
  await enterBySearch(page, room());
  await page.locator(INHABITED).waitFor();
  return { page, frames: await driveFrames(page) };
}

async function pressDot(visit: Visit, kind: string) {
  const dot = `.home-affordance--${kind}:not([hidden])`;
  await see(visit, dot);
  await touch(visit.page.locator(dot).first());
}

async function closeFurniture(visit: Visit) {
  await touch(visit.page.locator(".furniture-panel-back"));
  await see(visit, '.phone[data-furniture-active="false"]');
}

async function walkAndSit(visit: Visit) {
  const { page } = visit;
  await see(visit, '#viewport[data-presence-animating="true"]');
  await touchAt(page, ...FLOOR);
  await see(visit, '#viewport[data-presence-tap-result*="arrived"]');
  // A pet may stand before the sofa itself, and would take the tap.
  await pressDot(visit, "sofa");
  await see(visit, '#viewport[data-presence-activity="relax"]');
  await closeFurniture(visit);
}

async function askPetToSit(visit: Visit) {
  const { page } = visit;
  const pets = () => told(page, "pets");
  await playing(visit, async () => (await pets()).selectedIds?.length).toBe(3);
  // Pets roam, so there is no place on the screen where a finger is sure to meet one.
  await page.evaluate(() => {
    const detail = { kind: "pet", id: "red-deer-husky" };
    dispatchEvent(new CustomEvent("marquil:interact-companion", { detail }));
  });
  await see(visit, ".npc-card");
  await press(page, "动作");
  await press(page, "坐下");
  await playing(visit, async () => (await pets()).members[2].clip).toBe("sit");
  await touch(page.locator(".npc-close"));
}

async function waterByDot(visit: Visit) {
  await pressDot(visit, "plant");
  await see(visit, '.furniture-panel-label[data-ui-text="浇好了"]');
  await closeFurniture(visit);
}

async function dance(visit: Visit) {
  const { page } = visit;
  await see(visit, ".home-affordance:not([hidden])");
  await page.locator("#viewport").press("Enter");
  await see(visit, ".npc-card");
  await press(page, "舞蹈");
  await touch(page.locator(".home-dance-songs button").first());
  await see(visit, '.screensaver-active [data-presence-dance*="playing"]');
  expect(await page.locator("#musicToggle").getAttribute("data-state")).toBe("paused");
  await keepScreenshot(page, "long-visit-dance");
  await page.keyboard.press("Escape");
  await see(visit, '.phone:not(.screensaver-active) #musicToggle[data-state="playing"]');
}

async function nightFalls(visit: Visit) {
  await visit.page.locator("#timeSlider").press("End");
  await see(visit, '.phone[data-time="night"] #viewport[data-lighting-position="2"]');
}

async function likeCommentAndShare(visit: Visit) {
  const { page } = visit;
  const { favorite_count, comment_count, public_share_id } = room();
  await touch(page.locator("#save"));
  await press(page, "使用示例账号");
  await see(visit, '#save[data-favorite-state="ready"]');
  await touch(page.locator("#save"));
  await playing(visit, async () => room().favorite_count).toBe(favorite_count + 1);

  await touch(page.locator("#commentsToggle"));
  await see(visit, '#commentsList[aria-busy="false"]');
  await page.locator("#commentText").fill("晚安");
  await touch(page.locator("#sendComment"));
  await playing(visit, () => page.locator("#commentFeedback").textContent()).toBe("评论已发表");
  expect(room().comment_count).toBe(comment_count + 1);
  await touch(page.locator("#closeComments"));

  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await touch(page.locator("#roomShare"));
  const copied = () => page.evaluate(() => navigator.clipboard.readText());
  await playing(visit, copied).toContain(public_share_id);
}

async function stayAWhile(visit: Visit) {
  const { page } = visit;
  await see(visit, INHABITED);
  await touch(page.locator("#ambientToggle"));
  await see(visit, ".phone.screensaver-active[data-ambient-shot]");
  await keepScreenshot(page, "long-visit-ambient");
  await page.keyboard.press("Escape");
  await see(visit, ".phone:not(.screensaver-active)");
}

async function moveOnAndBackToPlanet(visit: Visit) {
  const { page } = visit;
  await touch(page.locator("#next"));
  // Nobody lives in some of the rooms that may come next.
  const last = room().public_share_id;
  await see(visit, `#viewport[data-load-state="ready"]:not([data-room-id="${last}"])`);
  expect(await data(page, "presenceDance")).not.toEqual(expect.stringContaining("playing"));
  await touch(page.locator("#homeNav"));
  await see(visit, '.hex-plaza[data-mode="active"][data-sphere-visible="true"]');
  await playing(visit, () => page.locator("#musicToggle").getAttribute("data-state")).toBe(
    "paused",
  );
}

test("one visitor meets everything, from the film to the way back to the planet", {
  timeout: 900_000,
}, async () => {
  const visit = await arriveThroughFilmPlanetAndSearch();
  for (const step of [
    walkAndSit,
    askPetToSit,
    waterByDot,
    dance,
    nightFalls,
    likeCommentAndShare,
    stayAWhile,
    moveOnAndBackToPlanet,
  ]) {
    await step(visit);
    expect(site.errors, step.name).toEqual([]);
  }
});
