import { expect, test } from "vitest";
import { sounding, type Tapped, tapOutputs } from "./harness/audio-taps.ts";
import { driveFrames } from "./harness/driven-frames.ts";
import { touch } from "./harness/finger.ts";
import { data } from "./harness/room-page.ts";
import { shareSite, site } from "./harness/site.ts";

shareSite({ residents: true });

async function openCard() {
  const room = site.world.rows[0].public_share_id;
  const page = await site.visit(`/app/?room=${room}`, { savesData: true, unseen: true });
  await page.setViewportSize({ width: 320, height: 568 });
  await page.locator('#viewport[data-load-state="ready"][data-presence="ready"]').waitFor();
  await page.evaluate(tapOutputs);
  await page.locator("#viewport").press("Enter");
  return page;
}

test("by keyboard alone the resident is asked to dance, and the room's music makes way", async () => {
  const page = await openCard();
  const music = () => page.locator("#musicToggle").getAttribute("data-state");
  await expect.poll(music).toBe("playing");
  // The portrait, the actions, the dances.
  for (const key of ["Tab", "Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  await page.locator(".home-dance-picker").waitFor();
  // From here on only the dance's own output is listened to.
  await page.evaluate(() => void (window as Tapped).taps!.splice(0));
  for (const key of ["Tab", "Enter"]) await page.keyboard.press(key);
  // Getting up, planning the shot and the camera's flight all go frame by frame.
  await page
    .locator('.screensaver-active [data-presence-dance*="playing"]')
    .waitFor({ timeout: 300_000 });
  expect(await music()).toBe("paused");
  await expect.poll(() => sounding(page)).toBe(1);
  await page.keyboard.press("Escape");
  await expect.poll(music).toBe("playing");
  await expect.poll(() => data(page, "presenceDance")).not.toContain("playing");
  expect(await page.locator(".bottom-nav").getAttribute("inert")).toBeNull();
});

test("whoever signs in can invite a visitor, who takes a seat of their own", async () => {
  const page = await openCard();
  await touch(page.locator(".presence-speaker"));
  await touch(page.locator(".sample-companions .rn-control"));
  await touch(page.locator(".sample-visitors button").last());
  await page.locator('#viewport[data-visitor-presence="ready"]').waitFor();

  // Both sit down in the evening, but not on each other's lap.
  await page.keyboard.press("Escape");
  const frames = await driveFrames(page);
  await page.locator("#timeSlider").fill("1.15");
  await frames.until('[data-presence-activity="relax"][data-visitor-presence-activity="relax"]');
  await frames.play(60);
  const [own, guest] = await Promise.all(
    ["presenceActorPosition", "visitorPresenceActorPosition"].map(async (name) =>
      (await data(page, name))!.split(",").map(Number),
    ),
  );
  expect(Math.hypot(own[0] - guest[0], own[2] - guest[2])).toBeGreaterThan(0.6);
});
