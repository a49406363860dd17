import type { Page } from "playwright";
import { expect, test } from "vitest";
import { openFurniture, plaza, waitForPlanet } from "./harness/room-page.ts";
import { shareSite, site, waitForRoom } from "./harness/site.ts";

shareSite();

const STUDIO = "b5419c1ab1e941c39ef1209d911505d6";

/** What keeps a visitor at the keyboard from seeing where they are, and from hearing what it is. */
function findFocusFlaws(focused: Element): string[] {
  const { left, top, right, bottom } = focused.getBoundingClientRect();
  const names = focused.ariaLabelledByElements ?? [focused];
  const flaws = {
    lost: focused === document.body,
    ringless: !focused.matches(":focus-visible:not([data-pointer-focus])"),
    hidden: !focused.checkVisibility({ opacityProperty: true, visibilityProperty: true }),
    outside: left < 0 || top < 0 || right > innerWidth || bottom > innerHeight,
    nameless: !names.some((part) => part.ariaLabel || part.textContent?.trim()),
    // Their names speak of fingers alone.
    keyless: focused.matches("#viewport, canvas, .hex-surface") && !focused.ariaDescription,
  };
  return Object.entries(flaws).flatMap(([flaw, isFound]) => (isFound ? flaw : []));
}

async function expectFocus(page: Page, place: string) {
  await page.locator(`${place}:focus`).waitFor();
  expect(await page.locator(":focus").evaluate(findFocusFlaws), place).toEqual([]);
}

async function tabTo(page: Page, place: string) {
  await page.locator(place).first().waitFor();
  for (let presses = 0; presses < 40; presses++) {
    if (await page.locator(`${place}:focus`).count()) return expectFocus(page, place);
    await page.keyboard.press("Tab");
  }
  throw new Error(`No Tab leads to ${place}`);
}

test("by key alone a visitor sees and hears where they are, all the way round", async () => {
  const page = await site.visit(`/app/?room=${STUDIO}`, {
    savesData: true,
    before: (page) => page.emulateMedia({ reducedMotion: "reduce" }),
  });
  const { keyboard } = page;
  await waitForRoom(page, "ready");

  await openFurniture(page, "guestbook");
  await tabTo(page, ".furniture-panel-back");
  await keyboard.press("Enter");
  await expectFocus(page, ".home-affordance--guestbook");

  await tabTo(page, "#commentsToggle");
  await keyboard.press("Enter");
  await tabTo(page, "#commentsList .comment-avatar");
  await keyboard.press("Escape");
  await expectFocus(page, "#commentsToggle");

  await tabTo(page, "#homeNav");
  await keyboard.press("Enter");
  await waitForPlanet(page);
  await expectFocus(page, ".style-sphere-canvas");
  await keyboard.press("Enter");
  await plaza(page, '[data-level="gallery"]').waitFor();
  await expectFocus(page, ".hex-surface");
  await keyboard.press("Escape");
  await plaza(page, '[data-selection="off"]').waitFor();
  await expect
    .poll(() =>
      page.locator(".hex-focus-frame").evaluate((frame) => getComputedStyle(frame).opacity),
    )
    .toBe("1");
  // The rooms lie in another order on each visit, and beyond the outermost there is none.
  for (const key of ["ArrowRight", "ArrowLeft"]) await keyboard.press(key);
  await tabTo(page, ".hex-enter");
  await keyboard.press("Enter");
  await page.locator(".hex-plaza").waitFor({ state: "hidden" });
  await expectFocus(page, "#viewport");
});
