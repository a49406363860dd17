import type { Page } from "playwright";
import { expect, test } from "vitest";
import { data } from "./harness/room-page.ts";
import { shareSite, site, waitForRoom } from "./harness/site.ts";

shareSite();

/** Not the furniture's dots: neighbours may overlap, and a press goes to the nearer middle. */
const CONTROLS = ".phone :is(button:not(.home-affordance), input)";

const SCREENS = [
  { width: 320, height: 568 },
  { width: 390, height: 844 },
  { width: 568, height: 320 },
  { width: 844, height: 390 },
  { width: 1280, height: 720 },
];

/** What keeps a finger from a control, or an eye from its words. Runs in the page. */
function findFlaws(controls: HTMLElement[]): string[] {
  return controls.flatMap((control) => {
    const { left, top, right, bottom, width, height } = control.getBoundingClientRect();
    // The rail's end buttons shrink to nothing under the knob.
    if (!control.checkVisibility() || width === 0) return [];
    const hit = document.elementFromPoint(left + width / 2, top + height / 2);
    const flaws = {
      small: Math.min(width, height) < 43.9,
      outside: left < 0 || top < 0 || right > innerWidth || bottom > innerHeight,
      covered: !control.contains(hit),
      clipped: control.scrollWidth > width + 1 || control.scrollHeight > height + 1,
      nameless: !(control.ariaLabel || control.textContent.trim()),
    };
    return Object.entries(flaws)
      .filter(([, found]) => found)
      .map(([flaw]) => `${control.id || control.className}: ${flaw}`);
  });
}

async function openRoom(locale: string, size?: "desktop"): Promise<Page> {
  const page = await site.visit("/app/", { locale, size, savesData: true });
  await waitForRoom(page, "ready");
  return page;
}

test.each(["zh-CN", "de-DE", "fr-FR", "id-ID", "th-TH"])(
  "every control is named, whole and large enough for a finger in %s",
  async (locale) => {
    const page = await openRoom(locale);
    expect(await page.locator("html").getAttribute("lang")).toBe(locale);
    for (const screen of SCREENS) {
      await page.setViewportSize(screen);
      const flaws = () => page.locator(CONTROLS).evaluateAll(findFlaws);
      await expect.poll(flaws, { message: `${screen.width} × ${screen.height}` }).toEqual([]);
    }
  },
);

test("what two fingers have magnified over the comments, they make small again in the room", async () => {
  const page = await site.visit("/app/", { savesData: true, unseen: true });
  await waitForRoom(page, "ready");
  const devtools = await page.context().newCDPSession(page);
  const touch = (type: string, ...points: [x: number, y: number][]) =>
    devtools.send("Input.dispatchTouchEvent", {
      type: type as "touchStart",
      touchPoints: points.map(([x, y], id) => ({ x, y, id })),
    });
  /** Two fingers around the lower half's middle go from one distance to another. */
  async function pinch(from: number, to: number) {
    const fingers = (apart: number): [x: number, y: number][] => [
      [195 - apart, 600 - apart],
      [195 + apart, 600 + apart],
    ];
    await touch("touchStart", ...fingers(from));
    for (const share of [0.25, 0.5, 0.75, 1])
      await touch("touchMove", ...fingers(from + (to - from) * share));
    await touch("touchEnd");
  }
  const seen = () => page.evaluate(() => [visualViewport!.scale, visualViewport!.offsetTop]);

  await page.click("#commentsToggle");
  await page.locator("#commentsDialog[open]").waitFor();
  await pinch(30, 80);
  await expect.poll(async () => (await seen())[0]).toBeGreaterThan(1.5);
  await page.keyboard.press("Escape");
  await page.locator("#commentsDialog:not([open])").waitFor({ state: "attached" });

  const [, top] = await seen();
  await touch("touchStart", [195, 100]);
  for (const y of [150, 200, 250]) await touch("touchMove", [195, y]);
  await touch("touchEnd");
  await expect.poll(async () => (await seen())[1]).toBeLessThan(top);
  await pinch(160, 20);
  await expect.poll(async () => (await seen())[0]).toBe(1);
});

test("the keyboard alone reaches every control and leads to the next room", async () => {
  const page = await openRoom("en-US", "desktop");
  const usable = page.locator(`${CONTROLS}:enabled:visible`);
  await page.evaluate(() => {
    addEventListener("focusin", ({ target }) => (target as Element).setAttribute("data-seen", ""));
  });
  for (let presses = 2 * (await usable.count()); presses > 0; presses--) {
    await page.keyboard.press("Tab");
  }
  const missed = usable.and(page.locator(":not([data-seen])"));
  expect(await missed.evaluateAll((all) => all.map(({ outerHTML }) => outerHTML))).toEqual([]);

  const first = await data(page, "roomId");
  await page.locator("#nextDesktop").press("Enter");
  await page.locator(`#viewport[data-load-state="ready"]:not([data-room-id="${first}"])`).waitFor();
});
