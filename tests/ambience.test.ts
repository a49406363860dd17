/*
 * Tests the sound, the music sheet and the camera tour of the room page, as a visitor would meet
 * them. Most tests begin with `open`, which enters a room in the rainy city and taps the audio
 * outputs before anything is pressed, so that `sounding` can tell how many are heard. The taps
 * live in the page and are gone after a reload. Music, weather and camera report their state
 * through attributes, which the tests poll because sound and pictures follow a press with some
 * delay.
 */
import type { Page } from "playwright";
import { expect, test } from "vitest";
import { sounding, type Tapped, tapOutputs } from "./harness/audio-taps.ts";
import { drag, touch } from "./harness/finger.ts";
import { hurryFrames } from "./harness/hurried-frames.ts";
import { chooseLanguage, data, waitForHost } from "./harness/room-page.ts";
import { shareSite, site, waitForRoom } from "./harness/site.ts";

shareSite();

const RAINY_CITY = "青岛";

async function open() {
  // The sample world must have a room in this city; without one the next line throws.
  const row = site.world.rows.find(({ location }) => location?.city === RAINY_CITY)!;
  const page = await site.visit(`/app/?room=${row.public_share_id}`, { savesData: true });
  await waitForRoom(page, "ready");
  await page.evaluate(tapOutputs);
  return page;
}

const music = (page: Page) => page.locator("#musicToggle").getAttribute("data-state");

test("music and rain start at the first press, and rest under a hidden tab, a panel, the plaza and the switch", async () => {
  const page = await open();
  // Returns a polling expectation, so each use waits until the number of sounds is right.
  const heard = () => expect.poll(() => sounding(page));
  const hide = (value: boolean) =>
    page.evaluate((value) => {
      // An own property hides the document's real `hidden`. It must be configurable, or the second
      // call, with the other value, would throw.
      Object.defineProperty(document, "hidden", { configurable: true, value });
      // Redefining the property tells nobody, so the event has to be sent by hand.
      document.dispatchEvent(new Event("visibilitychange"));
    }, value);
  const cover = (detail: unknown) =>
    page.evaluate(
      (detail) => dispatchEvent(new CustomEvent("marquil:opening-panel", { detail })),
      detail,
    );
  // Nothing may sound before the visitor's first press, as browsers hold back audio until then.
  expect([await sounding(page), await music(page)]).toEqual([0, "paused"]);
  await page.keyboard.press("x");
  // Two sounds: the music and the rain.
  await heard().toBe(2);
  await expect.poll(() => data(page, "soundEnvironment")).toBe("rain");
  for (const [away, back] of [
    [() => hide(true), () => hide(false)],
    [() => cover("mine"), () => cover(null)],
    [
      () => touch(page.locator(".bottom-nav button").first()),
      () => touch(page.locator(".hex-back")),
    ],
  ]) {
    await away();
    // The silence is awaited before coming back; otherwise the 2 below could be the sound that had
    // never stopped.
    await heard().toBe(0);
    await back();
    await heard().toBe(2);
  }
  await touch(page.locator("#musicToggle"));
  await touch(page.locator(".music-sheet-toggle"));
  await heard().toBe(0);
  await page.reload();
  await waitForRoom(page, "ready");
  // The reload made a new window, so the outputs are tapped again before the press that could
  // start sound.
  await page.evaluate(tapOutputs);
  await touch(page.locator("#musicToggle"));
  // The switch outlives the reload: even a press on the music button leaves the music off and
  // creates no output.
  expect([await music(page), await page.evaluate(() => (window as Tapped).taps!.length)]).toEqual([
    "off",
    0,
  ]);
});

test("the sheet is used by keyboard, and speaks one language; the night has its own song, and a chosen one ends with the room", async () => {
  const page = await open();
  // Leaves the sheet open, so a caller that needs the page behind it must close it first.
  const song = async () => {
    await touch(page.locator("#musicToggle"));
    return page.locator(".music-sheet-track").textContent();
  };
  const byDay = await song();
  expect(await page.locator(".music-sheet-volume input").getAttribute("aria-valuetext")).toBe(
    "44%",
  );
  await page.keyboard.press("Escape");
  await touch(page.locator('.time-end[data-time="2"]'));
  await page.locator('.phone[data-time="night"]').waitFor();
  expect(await song()).not.toBe(byDay);
  // Shift+Tab is expected to go from the sheet's starting focus to its last song, which Enter then
  // chooses.
  for (const key of ["Shift+Tab", "Enter"]) await page.keyboard.press(key);
  expect(await page.locator(".music-sheet-song").last().getAttribute("aria-pressed")).toBe("true");
  await touch(page.locator(".music-sheet-song", { hasText: byDay! }));
  await chooseLanguage(page, "en-US");
  const chosen = page.locator('.music-sheet-track, .music-sheet-song[aria-pressed="true"]');
  // The track title and the pressed song in the list must both have changed language, hence the
  // same name twice.
  await expect.poll(() => chosen.allInnerTexts()).toEqual(["Afternoon Tea", "Afternoon Tea"]);
  await page.keyboard.press("Escape");
  // Closing by keyboard gives the focus back to the button that opened the sheet.
  expect(await page.evaluate(() => document.activeElement?.id)).toBe("musicToggle");
  const room = await data(page, "roomId");
  await touch(page.locator("#next"));
  // The old room may still count as ready, so the change of room is awaited before the readiness
  // of the new one.
  await expect.poll(() => data(page, "roomId")).not.toBe(room);
  await waitForRoom(page, "ready");
  expect(await song()).not.toBe(byDay);
});

test("a lost track is silence and a few words, and lost weather leaves none on the board", async () => {
  // A light page of the same site comes first, so that the routes are in place before the app
  // makes its first request.
  const page = await site.visit("/oauth/google/callback/index.html", { savesData: true });
  await page.route(/\/music\/|\/v1\/forecast|\/approved-v1\//, (route) => route.abort());
  const row = site.world.rows.find(({ location }) => location?.city === RAINY_CITY)!;
  // Listening starts before the navigation because the request may fail while the room is still
  // loading. A timeout of 0 sets no limit.
  const lostWeather = page.waitForEvent("requestfailed", {
    predicate: (request) => request.url().includes("/v1/forecast"),
    timeout: 0,
  });
  await page.goto(new URL(`/app/?room=${row.public_share_id}`, page.url()).href);
  await waitForRoom(page, "ready");
  await touch(page.locator("#ambientToggle"));
  await lostWeather;
  // A hidden element never becomes visible, which is the default wait, so only its presence is
  // awaited.
  await page.locator(".scene-weather[hidden]").waitFor({ state: "attached" });
  await expect.poll(() => music(page)).toBe("error");
  expect(await page.locator("#toast").textContent()).toBe(
    "这首音乐暂时无法播放，点击音乐按钮可重试",
  );
});

test("a drag takes the tour's camera, and Escape gives back the very picture", async () => {
  const page = await open();
  // Props come later than the room, and their dots pulse.
  await page.locator(".home-affordance:not([hidden])").first().waitFor();
  // Applies only while a picture is taken, and keeps the pulsing dots from making two equal views
  // differ.
  const style = ".home-affordances { opacity: 0 !important; transition: none !important }";
  const clip = { x: 0, y: 200, width: 390, height: 300 };
  const picture = () => page.screenshot({ clip, style });
  const camera = () => page.locator(".phone").getAttribute("data-ambient-camera");
  // A room is "ready" while it still fades in.
  await page.waitForFunction(() =>
    document
      .getAnimations()
      .every(
        ({ effect, playState }) =>
          playState !== "running" || effect?.getTiming().iterations === Infinity,
      ),
  );
  const before = await picture();
  await touch(page.locator("#ambientToggle"));
  await page.locator(".phone[data-ambient-shot]").waitFor();
  await drag(page, { x: 200, y: 300 }, { x: 120, y: 320 });
  // The drag must both be reported as manual and change the picture, so the attribute alone is not
  // enough.
  expect([await camera(), (await picture()).equals(before)]).toEqual(["manual", false]);
  await page.keyboard.press("Escape");
  expect(await camera()).toBeNull();
  // Compared byte for byte, and polled because the view may need some frames to return.
  await expect.poll(async () => (await picture()).equals(before)).toBe(true);
});

test("half an hour of the tour keeps to 30 pictures a second and leaves nothing behind", async () => {
  const page = await open();
  await waitForHost(page);
  await page.locator("#viewport[data-furniture-count]").waitFor();
  // The heap and the DOM counters are read through Chromium's own protocol.
  const devtools = await page.context().newCDPSession(page);
  const pass = await hurryFrames(page);
  const held = async () => {
    // Garbage is collected first, so that the figures count what is still held and not what merely
    // awaits collection.
    await devtools.send("HeapProfiler.collectGarbage");
    const { usedSize } = await devtools.send("Runtime.getHeapUsage");
    return { usedSize, ...(await devtools.send("Memory.getDOMCounters")) };
  };
  await touch(page.locator("#ambientToggle"));
  await page.locator("#viewport[data-sound-environment=rain]").waitFor();
  const rate = async () => (await pass(2, 120)).picturesASecond;
  // Short passes are repeated until the tour has reached its pace; the strict measurements start
  // after that.
  await expect.poll(rate).toBeGreaterThan(29);
  // At 30.05 a second, 20 seconds allow 601 pictures, one more than 30 a second would give.
  expect((await pass(20, 120)).picturesASecond).toBeLessThanOrEqual(30.05);
  const { audioNodes } = await pass(120, 10);
  // Taken after the tour has run for a while, so that what it loads once is not counted as growth.
  const before = await held();
  // Thirty passes of 60 seconds make the half hour. Ten frames a second is below the limit of 30,
  // so each must be drawn, and the number of audio nodes must not change.
  for (let minute = 0; minute < 30; minute++)
    expect(await pass(60, 10)).toEqual({ picturesASecond: 10, audioNodes });
  // The browser's own work may hold things through one collection.
  await expect.poll(held).toSatisfy((after: typeof before) => {
    // Small growth in nodes and bytes is allowed, but not one additional event listener.
    const nodes = after.nodes - before.nodes;
    const bytes = after.usedSize - before.usedSize;
    return after.jsEventListeners <= before.jsEventListeners && nodes < 20 && bytes < 1_000_000;
  });
});
