import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright";
import { expect, inject, test } from "vitest";
import type { Fault } from "../sample-world/server/faults.ts";
import { driveFrames } from "./harness/driven-frames.ts";
import { touch, touchAt } from "./harness/finger.ts";
import { hurryFrames } from "./harness/hurried-frames.ts";
import { sendWalking, told } from "./harness/resident-page.ts";
import { data, loseContext, setHidden, watchGpu } from "./harness/room-page.ts";
import { keepScreenshot, shareSite, site, type VisitOptions, waitForRoom } from "./harness/site.ts";

shareSite({ residents: true });

const visitRoom = (options?: VisitOptions) =>
  site.visit(`/app/?room=${site.world.rows[0].public_share_id}`, {
    savesData: true,
    unseen: true,
    before: (tab) => tab.addInitScript(() => performance.setResourceTimingBufferSize(2000)),
    ...options,
  });

async function enter(options?: VisitOptions): Promise<Page> {
  const page = await visitRoom(options);
  await waitForRoom(page, "ready");
  return page;
}

/** The source files of all scripts that the page has fetched, by the scripts' maps. */
async function sourcesFetched(page: Page): Promise<string[]> {
  const paths = await page.evaluate(() =>
    performance.getEntriesByType("resource").map(({ name }) => new URL(name).pathname),
  );
  return paths
    .map((path) => join(inject("siteDir"), `${path}.map`))
    .filter(existsSync)
    .flatMap((map) => JSON.parse(readFileSync(map, "utf8")).sources);
}

const ADAPTIVE_ENGINE =
  /\/(routine|planning|planning-copy|contact-pose|adaptive)\/(?!adaptive-door)|\/presence-room\.ts/;

const residentStands = (page: Page) =>
  page.locator('#viewport[data-load-state="ready"][data-presence="ready"]').waitFor();

test("a room is uncovered with its resident in it, who walks where the floor is tapped", async () => {
  const page = await enter({ unseen: false });
  expect(await data(page, "presence")).toBe("ready");
  const target = await sendWalking(page);
  await page.locator('#viewport[data-presence-tap-result*="arrived"]').waitFor();
  const { position } = await told(page, "presenceTapResult");
  expect(Math.hypot(position[0] - target[0], position[2] - target[2])).toBeLessThan(0.04);
  await keepScreenshot(page, "resident-arrived");
});

test("a walk is heard step by step, and softer on the rug", async () => {
  const page = await enter();
  await page.keyboard.press("x");
  await page.locator('#viewport[data-footstep-samples="15"]').waitFor();
  const pass = await hurryFrames(page);
  async function walkTo(x: number, y: number) {
    const before = Number(await data(page, "footstepsPlayed"));
    await touchAt(page, x, y);
    await expect.poll(() => told(page, "presenceLastTap")).toMatchObject({ x, y, accepted: true });
    const { target } = await told(page, "presenceLastTap");
    const result = () => pass(2, 30).then(() => told(page, "presenceTapResult"));
    const there = [expect.closeTo(target[0], 1), expect.anything(), expect.closeTo(target[2], 1)];
    await expect.poll(result).toMatchObject({ position: there });
    // A walk that follows in the next frame would go on with this one's strides.
    await pass(0.2, 30);
    const steps = Number(await data(page, "footstepsPlayed")) - before;
    return { target, steps, surface: await data(page, "footstepSurface") };
  }
  const start = await walkTo(110, 450);
  const across = await walkTo(195, 500);
  const metres = Math.hypot(across.target[0] - start.target[0], across.target[2] - start.target[2]);
  expect([across.steps, across.surface]).toEqual([Math.floor((metres + 0.43) / 0.57), "wood"]);
  expect((await walkTo(190, 392)).surface).toBe("carpet");
});

test.each<[string, Fault]>([
  ["/RiggedModel/", "cut"],
  ["/RiggedModel/", "hotel"],
  ["locomotion", 404],
])("%s (%s) costs the resident and not the room, and the retry brings it", async (file, fault) => {
  const mend = site.faults.add(file, fault);
  const page = await enter();
  expect(await told(page, "presenceRevealFailure")).toMatchObject({ error: "resources" });
  expect(await data(page, "presence")).not.toBe("loading");
  mend();
  await touch(page.locator("#retryRoom"));
  await residentStands(page);
});

/** On a phone's screen, in the first room. */
const SPOTS = {
  sofa: [262, 372],
  sofaEnd: [294, 374],
  table: [205, 408],
  floor: [205, 505],
} as const;

test("a sofa is marked, sat on and left for the floor; a table is refused", async () => {
  const page = await enter();
  const frames = await driveFrames(page);
  const [cue, badge] = [page.locator(".presence-cue"), page.locator(".presence-target")];
  async function tap(spot: keyof typeof SPOTS) {
    const sequence = Number((await data(page, "presenceTapSequence")) ?? 0) + 1;
    const [x, y] = SPOTS[spot];
    await touchAt(page, x, y);
    await page.locator(`#viewport[data-presence-tap-sequence="${sequence}"]`).waitFor();
  }
  await frames.until('#viewport[data-presence-animating="true"]');
  await tap("floor");
  await frames.until('#viewport[data-presence-tap-result*="arrived"]');
  await tap("table");
  expect(await cue.textContent()).toBe("这件家具还不能互动");

  await tap("sofa");
  await frames.until(".presence-target.is-visible:not(.is-arrived)");
  expect(await badge.textContent()).toContain("坐一会儿");
  await frames.until(".presence-target.is-arrived");
  expect(await data(page, "presenceActivity")).toBe("relax");
  // Badge and line would lie over each other.
  await expect.poll(() => cue.evaluate((line) => getComputedStyle(line).opacity)).toBe("0");
  await frames.until(".presence-target[hidden]");
  await expect.poll(() => cue.evaluate((line) => getComputedStyle(line).opacity)).toBe("1");

  await tap("sofaEnd");
  await frames.until(".presence-target.is-arrived:not([hidden])");
  expect(await data(page, "presenceActivity")).toBe("relax");

  await tap("floor");
  await frames.until('#viewport[data-presence-activity="wake"]');
  await frames.until('#viewport[data-presence-tap-result*="arrived"]');
  await frames.play(3);
  expect(await cue.textContent()).toBe("到啦");

  const sources = await sourcesFetched(page);
  expect(sources).toContainEqual(expect.stringContaining("/legacy-human-driver.ts"));
  expect(sources.filter((source) => ADAPTIVE_ENGINE.test(source))).toEqual([]);
});

test("the resident follows the time slider, also one that was moved during the load", async () => {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const page = await visitRoom();
  await page.route("**/RiggedModel/**", (route) => released.then(() => route.continue()));
  await page.reload();
  await page.locator('#viewport[data-presence="loading"]').waitFor();
  await page.locator("#timeSlider").press("End");
  release();
  await residentStands(page);
  const frames = await driveFrames(page);
  for (const [light, activity] of [
    ["2", "tired"],
    ["0", "read"],
    ["0.77", "plant"],
    ["1.15", "relax"],
  ]) {
    if (activity !== "tired") await page.locator("#timeSlider").fill(light);
    await frames.until(`#viewport[data-presence-activity="${activity}"]`);
  }
});

/** Some rooms have no resident. */
const roomIsWhole = (page: Page) =>
  page
    .locator(
      '#viewport[data-load-state="ready"]:is([data-presence="ready"], [data-presence="room-empty"])',
    )
    .waitFor();

test("swipes, some in mid-load, leave nothing more on the GPU", async () => {
  const page = await enter();
  const first = await data(page, "roomId");
  async function thereAndBack(pauseMs: number) {
    for (const key of ["ArrowDown", "ArrowDown", "ArrowUp", "ArrowUp"]) {
      const before = await data(page, "roomId");
      await page.locator("#roomNavigation button:enabled:visible").last().press(key);
      await page.locator(`#viewport:not([data-room-id="${before}"])`).waitFor();
      await (pauseMs ? page.waitForTimeout(pauseMs) : roomIsWhole(page));
    }
    await page.locator(`#viewport[data-room-id="${first}"]`).waitFor();
    await residentStands(page);
  }
  await thereAndBack(0);
  const counts = await watchGpu(page);
  for (const pauseMs of [150, 600, 1200, 0]) await thereAndBack(pauseMs);
  await expect.poll(async () => (await counts()).buffers).toBeLessThanOrEqual(0);
  await expect.poll(async () => (await counts()).textures).toBeLessThanOrEqual(0);
});

test("a hidden page and a lost GPU context bring back one resident", async () => {
  const page = await enter();
  const frames = await driveFrames(page);
  const whole = page.locator('#viewport[data-load-state="ready"][data-presence="ready"]');
  /** What a frame holds, by the page's next report. */
  async function drawn() {
    // A load takes its own time, however many frames pass meanwhile.
    await expect.poll(() => frames.play(15).then(() => whole.count())).toBe(1);
    await page.locator("#viewport").evaluate((room) => room.removeAttribute("data-render-metrics"));
    await frames.until("#viewport[data-render-metrics]");
    const { triangles, textures } = await told(page, "renderMetrics");
    return { triangles, textures };
  }
  const before = await drawn();
  async function expectAsBefore() {
    const now = await drawn();
    // A book in the hands has a dozen triangles, a person thousands.
    expect(Math.abs(now.triangles - before.triangles)).toBeLessThan(100);
    expect(now.textures).toBeLessThanOrEqual(before.textures);
    expect(await page.locator(".presence-cue").count()).toBe(1);
  }
  await setHidden(page, true);
  await setHidden(page, false);
  await expectAsBefore();
  const restore = await loseContext(page);
  await waitForRoom(page, "error");
  await restore();
  await expectAsBefore();
});
