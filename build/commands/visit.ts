import { chromium } from "playwright";
import { touch } from "../../tests/harness/finger.ts";
import { findChromium } from "../chromium.ts";

const DRAWN_PLANET =
  '.hex-plaza[data-sphere-visible="true"]:not([data-sphere-loaded="0"], [data-sphere-draw-calls="0"])';

/** Opens the address as a visitor's phone would, and fails unless the planet leads into a room. */
export async function run([address]: string[]): Promise<void> {
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const viewport = { width: 390, height: 844 };
    const page = await browser.newPage({ viewport, hasTouch: true, isMobile: true });
    page.setDefaultTimeout(60_000);
    page.on("pageerror", (error) => console.error(error));
    const start = performance.now();
    const seconds = () => ((performance.now() - start) / 1000).toFixed(1);
    await page.addLocatorHandler(page.locator("dialog.mobile-login-sheet"), (sheet) =>
      touch(sheet.locator("button").last()),
    );
    await page.goto(address);
    await page.locator(DRAWN_PLANET).waitFor();
    console.log(`The planet appeared after ${seconds()} s`);
    await touch(page.locator(".hex-select"));
    await touch(page.locator(".hex-enter"));
    await page.locator('.phone:not(.plaza-active) #viewport[data-load-state="ready"]').waitFor();
    console.log(`A room appeared after ${seconds()} s`);
  } finally {
    await browser.close();
  }
}
