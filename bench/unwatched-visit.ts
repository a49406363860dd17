import { launch } from "puppeteer-core";
import { findChromium } from "../build/chromium.ts";
import type { LocalServer } from "../sample-world/server/server.ts";
import { browserOptions, type VisitOptions, visitorScript } from "../tests/harness/built-site.ts";
import type { DevTools } from "./phone-time.ts";

/**
 * A browser that keeps no record of its pages' requests, as a visitor's. The record that tests have
 * copies and decodes every answer on the page's own thread, which was a third of an arrival.
 */
export async function openUnwatchedBrowser(server: LocalServer) {
  const browser = await launch({
    executablePath: findChromium(),
    headless: "shell",
    networkEnabled: false,
    args: ["--no-sandbox", ...browserOptions(server)],
    defaultViewport: { width: 390, height: 844, isMobile: true, hasTouch: true },
  });
  return {
    /** A new visitor's page, still empty. */
    async newPage(options: VisitOptions) {
      const page = await (await browser.createBrowserContext()).newPage();
      await page.evaluateOnNewDocument(visitorScript(options));
      return { page, tools: (await page.createCDPSession()) as unknown as DevTools };
    },
    close: () => browser.close(),
  };
}
