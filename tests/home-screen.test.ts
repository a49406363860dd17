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

test("two fingers belong to the room, also while it loads, and to the browser once the page is magnified", async () => {
  let letRoomCome = () => {};
  const held = new Promise<void>((resolve) => (letRoomCome = resolve));
  const page = await site.visit("/app/", {
    ...{ savesData: true, unseen: true },
    before: (page) => page.route("**/*.glb*", (route) => held.then(() => route.continue())),
  });
  /** Where the browser may not magnify the page, above the room's middle in the document. */
  const kept = () =>
    page.evaluate(() => {
      const middle = document.elementFromPoint(195, 350);
      return [...document.querySelectorAll("*")]
        .filter((element) => element.contains(middle))
        .some((element) => getComputedStyle(element).touchAction === "none");
    });
  await waitForRoom(page, "loading");
  expect(await kept()).toBe(true);
  letRoomCome();
  await waitForRoom(page, "ready");
  expect(await kept()).toBe(true);
  await page.evaluate(() => document.documentElement.toggleAttribute("data-magnified"));
  expect(await kept()).toBe(false);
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
