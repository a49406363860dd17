import type { Page } from "playwright";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { createRandom } from "../../sample-world/random.ts";
import { REVIEWED_ROOMS } from "../../src/mobile-opening/furniture/props/reviewed-rooms.ts";
import { touchAt } from "../harness/finger.ts";
import { census, skipDrawing, startCensus } from "../harness/page-census.ts";
import { data } from "../harness/room-page.ts";
import { keepScreenshot, openSite, type TestSite } from "../harness/site.ts";
import { blunder, type Hands, relent, UPRIGHT } from "./mishaps.ts";
import { whereabouts } from "./places.ts";

/**
 * Seed 1 found the heart under the time rail of a small phone on its side. A seed fixes what is
 * done, but not what is on the screen by then. For a long run:
 * `CARELESS_SEEDS=2,3,4 CARELESS_BURSTS=40 npx vitest run --project page tests/careless`.
 */
const SEEDS = process.env.CARELESS_SEEDS?.split(",").map(Number) ?? [1];
const BURSTS = Number(process.env.CARELESS_BURSTS ?? 4);
const BURST_LENGTH = 12;
/** The studio, the bedroom with records, the café and the study. */
const ROOMS_WITH_PROPS = [
  "b5419c1ab1e941c39ef1209d911505d6",
  ...Object.values(REVIEWED_ROOMS).map(({ roomId }) => roomId),
];
const PATIENT = { interval: 400 };

let site: TestSite;
beforeAll(async () => {
  site = await openSite({ residents: true, pets: true });
});
afterEach(async () => {
  await site.endVisits();
  site.faults.clear();
  site.errors.length = 0;
});
afterAll(() => site.close());

/** What keeps a visitor from the room and its controls. Runs in the page. */
function findObstacles(): string[] {
  const { loadState, presence } = document.querySelector<HTMLElement>("#viewport")!.dataset;
  const obstacles = loadState === "ready" ? [] : [`the room is "${loadState}"`];
  if (presence === "loading") obstacles.push("the resident is loading");
  const controls = ["viewport", "save", "commentsToggle", "roomShare", "musicToggle", "timeSlider"];
  for (const id of [...controls, "ambientToggle", "homeNav"]) {
    const control = document.getElementById(id)!;
    const { left, top, width, height } = control.getBoundingClientRect();
    const hit = document.elementFromPoint(left + width / 2, top + height / 2);
    if (control.closest("[inert]")) obstacles.push(`#${id} is inert`);
    else if (control.matches(":disabled, [aria-busy=true]")) obstacles.push(`#${id} is busy`);
    else if (!control.contains(hit))
      obstacles.push(`#${id} is under ${hit?.outerHTML.slice(0, 80)}`);
  }
  return obstacles;
}

const WAYS_OUT = [
  ".plaza-active .hex-back",
  "#authorSpacesBack",
  "#retryRoom",
  "#retryLighting",
  // The answers to "keep what you have written?"
  ".furniture-panel-choices button",
];

/** The ways out that the page offers: Escape, and a button to go back or to try again. */
async function tryWayOut(page: Page) {
  await page.keyboard.press("Escape");
  for (const button of await page.locator(`:is(${WAYS_OUT}):visible:enabled`).all()) {
    const box = await button.boundingBox({ timeout: 1000 }).catch(() => null);
    if (box) await touchAt(page, box.x + box.width / 2, box.y + box.height / 2);
  }
}

/** Uses the ways out where anything is in the way, and tells what it was. */
async function clearWay(page: Page): Promise<string> {
  const obstacles = await page.evaluate(findObstacles);
  if (obstacles.length) await tryWayOut(page);
  return obstacles.join(", ");
}

/** An author may have a single room. Runs in the page. */
function leaveAuthor(): boolean {
  document.querySelector<HTMLElement>("#authorSpacesBack:enabled:not([hidden])")?.click();
  return document.querySelector('.phone[data-feed-scope="author"]') === null;
}

/** Whatever still holds the page unseen would also keep the next room away. */
async function expectNextRoom(page: Page, patient: typeof PATIENT & { message: string }) {
  await expect.poll(() => page.evaluate(leaveAuthor), patient).toBe(true);
  const before = await data(page, "roomId");
  const moveOn = async () => {
    const room = await data(page, "roomId");
    if (room === before && !(await clearWay(page)))
      await page.locator("#next").evaluate((next: HTMLElement) => next.click());
    return room;
  };
  await expect.poll(moveOn, patient).not.toBe(before);
}

async function expectRest(page: Page, message: string) {
  const patient = { ...PATIENT, message };
  // Before anything is closed: a dance or a record player must have silenced the room's music.
  const songs = async () =>
    (await census(page)).songs + Number(/playing/.test((await data(page, "presenceDance")) ?? ""));
  await expect.poll(songs, patient).toBeLessThanOrEqual(1);
  await expect.poll(() => clearWay(page), patient).toBe("");
  await expectNextRoom(page, patient);
  await expect.poll(() => clearWay(page), patient).toBe("");
  const residents = async () =>
    (await census(page)).people - Number((await data(page, "visitorPresence")) === "ready");
  await expect.poll(residents, patient).toBeLessThanOrEqual(1);
  expect(site.errors, message).toEqual([]);
}

async function enter(room: string): Promise<Hands> {
  const page = await site.visit(`/app/?room=${room}`, {
    async before(page) {
      await page.setViewportSize(UPRIGHT);
      await page.addInitScript(startCensus);
      await page.addInitScript(skipDrawing);
    },
  });
  await page.locator('#viewport[data-load-state="ready"][data-presence="ready"]').waitFor();
  // The census does see a resident, and a song.
  await page.keyboard.press("x");
  await expect.poll(() => census(page), PATIENT).toMatchObject({ people: 1, songs: 1 });
  return { page, faults: site.faults, presses: {} };
}

test.each(SEEDS)(
  "after every burst of carelessness the page comes to rest and can be used (seed %i)",
  { timeout: (BURSTS + 2) * 120_000 },
  async (seed) => {
    const random = createRandom(seed);
    const rooms = [site.world.rows[0].public_share_id, ...ROOMS_WITH_PROPS];
    const hands = await enter(rooms[(seed - 1) % rooms.length]);
    for (let burst = 1; burst <= BURSTS; burst++) {
      const story = [`burst ${burst}`];
      while (story.length <= BURST_LENGTH) {
        const deed = await blunder(hands, random);
        story.push(`${deed} → ${(await whereabouts(hands.page)).join(", ")}`);
      }
      await relent(hands);
      await expectRest(hands.page, story.join("\n")).catch(async (error) => {
        await keepScreenshot(hands.page, `careless-${seed}`);
        throw error;
      });
    }
  },
);
