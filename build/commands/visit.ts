import { chromium } from "playwright";
import { findChromium } from "../chromium.ts";

/** Opens the address in a browser, as a visitor's phone would, and fails unless a room appears. */
export async function run([address]: string[]): Promise<void> {
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
    page.on("pageerror", (error) => console.error(error));
    const start = performance.now();
    await page.goto(address);
    await page.locator('#viewport[data-load-state="ready"]').waitFor({ timeout: 60_000 });
    console.log(`A room appeared after ${((performance.now() - start) / 1000).toFixed(1)} s`);
  } finally {
    await browser.close();
  }
}
