import type { Page } from "playwright";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { Fault } from "../sample-world/server/faults.ts";
import { sendWalking, told } from "./harness/resident-page.ts";
import { data, watchGpu } from "./harness/room-page.ts";
import { keepScreenshot, openSite, type TestSite, waitForRoom } from "./harness/site.ts";

let site: TestSite;
beforeAll(async () => {
  site = await openSite({ residents: true });
});
afterEach(async () => {
  await site.endVisits();
  site.faults.clear();
  expect(site.errors.splice(0)).toEqual([]);
});
afterAll(() => site.close());

async function enter(): Promise<Page> {
  const room = site.world.rows[0].public_share_id;
  const page = await site.visit(`/app/?room=${room}`, { savesData: true });
  await waitForRoom(page, "ready");
  return page;
}

const residentStands = (page: Page) =>
  page.locator('#viewport[data-load-state="ready"][data-presence="ready"]').waitFor();

test("a room is uncovered with its resident in it, who walks where the floor is tapped", async () => {
  const page = await enter();
  expect(await data(page, "presence")).toBe("ready");
  const target = await sendWalking(page);
  await page.locator('#viewport[data-presence-tap-result*="arrived"]').waitFor();
  const { position } = await told(page, "presenceTapResult");
  expect(Math.hypot(position[0] - target[0], position[2] - target[2])).toBeLessThan(0.04);
  await keepScreenshot(page, "resident-arrived");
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
  await page.locator("#retryRoom").click();
  await residentStands(page);
});

test("swipes, some in mid-load, leave nothing more on the GPU", { timeout: 300_000 }, async () => {
  const page = await enter();
  const first = await data(page, "roomId");
  async function thereAndBack(pauseMs: number) {
    for (const key of ["ArrowDown", "ArrowDown", "ArrowUp", "ArrowUp"]) {
      const before = await data(page, "roomId");
      await page.locator("#roomNavigation button:enabled:visible").last().press(key);
      await page.locator(`#viewport:not([data-room-id="${before}"])`).waitFor();
      await (pauseMs ? page.waitForTimeout(pauseMs) : residentStands(page));
    }
    await page.locator(`#viewport[data-room-id="${first}"]`).waitFor();
    await residentStands(page);
  }
  await thereAndBack(0);
  const counts = await watchGpu(page);
  for (const pauseMs of [150, 600, 0]) await thereAndBack(pauseMs);
  await expect.poll(async () => (await counts()).buffers).toBeLessThanOrEqual(0);
  await expect.poll(async () => (await counts()).textures).toBeLessThanOrEqual(0);
});
