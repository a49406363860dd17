import type { Page } from "playwright";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { ROUTINE_ROOM_ID } from "../sample-world/routine-room/routine-room.ts";
import { visitAdaptive } from "./harness/adaptive-page.ts";
import { type DrivenFrames, driveFrames } from "./harness/driven-frames.ts";
import { sendWalking } from "./harness/resident-page.ts";
import { keepScreenshot, openSite, type TestSite } from "./harness/site.ts";

let site: TestSite;
beforeAll(async () => {
  site = await openSite({ residents: true });
});
afterEach(async () => {
  await site.endVisits();
  expect(site.errors.splice(0)).toEqual([]);
});
afterAll(() => site.close());

const session = (page: Page) => page.evaluate(() => window.presence.tourContext().sessionState());

/** Plays until the resident is on the furniture, for at most 90 seconds of the page's time. */
async function reaches(page: Page, frames: DrivenFrames, id: string, targetKey: string) {
  for (let seconds = 0; seconds < 90; seconds++) {
    const now = await session(page);
    if (now?.id === id && now.phase === "contact") break;
    await frames.play(30);
  }
  expect(await session(page)).toMatchObject({ id, targetKey, phase: "contact" });
  await keepScreenshot(page, `adaptive-${id}`);
}

async function waters(page: Page, frames: DrivenFrames, key: string) {
  const read = () =>
    page.evaluate((plant) => {
      const { room, watering, plantWateringState } = window.presence.tourContext();
      const revision = room?.actionGeometry?.getRevision();
      return { revision, ...watering(), phase: plantWateringState(plant)?.phase };
    }, key);
  const { revision } = await read();
  expect(
    await page.evaluate((plant) => window.presence.commandFurniture("plant", plant), key),
  ).toBe(true);
  await reaches(page, frames, "plant", key);
  const tick = async () => {
    await frames.play(6);
    return read();
  };
  const polling = { interval: 1, timeout: 60_000 };
  const trembling = expect.toSatisfy((metres: number) => metres > 0.001);
  await expect
    .poll(tick, polling)
    .toMatchObject({ status: "watering", plantDisplacement: trembling });
  await keepScreenshot(page, "adaptive-pour");
  await expect.poll(tick, polling).toMatchObject({ phase: "completed", revision });
}

test("a resident of the adaptive engine lives through a day", { timeout: 600_000 }, async () => {
  const page = await visitAdaptive(site, ROUTINE_ROOM_ID);
  const frames = await driveFrames(page);
  await reaches(page, frames, "read", "3");
  await sendWalking(page);
  await frames.until('#viewport[data-presence-tap-result*="arrived"]');
  expect(await page.evaluate(() => window.presence.commandFurniture("relax", "3"))).toBe(true);
  await reaches(page, frames, "relax", "3");
  await waters(page, frames, "17");
});

test("its menu sends it to bed, and a tap gets it up again", { timeout: 600_000 }, async () => {
  const page = await visitAdaptive(site, ROUTINE_ROOM_ID);
  const frames = await driveFrames(page);
  await page.evaluate(() =>
    dispatchEvent(new CustomEvent("marquil:interact-companion", { detail: { kind: "human" } })),
  );
  await frames.play(30);
  await page.getByRole("button", { name: "动作", exact: true }).click();
  await page.getByRole("button", { name: "上床休息" }).click();
  await frames.until('#viewport[data-presence-bed-action="lying"]');
  await frames.play(30);
  await keepScreenshot(page, "adaptive-bed");
  expect(await page.evaluate(() => window.presence.commandFurniture("relax", "3"))).toBe(false);
  expect(await page.evaluate(() => [...window.heardModes])).toContain("walk");

  const tapFloor = () =>
    page.evaluate(() => window.presence.interactAt({ clientX: 195, clientY: 470 }));
  expect(await tapFloor()).toBe(true);
  await frames.until('#viewport[data-presence-bed-action="idle"]');
  await sendWalking(page);
  await frames.until('#viewport[data-presence-tap-result*="arrived"]');
});
