import { type Browser, type BrowserContextOptions, chromium, type Page } from "playwright";
import { findChromium } from "../../build/chromium.ts";
import {
  type LocalServer,
  type ServerOptions,
  startServer,
} from "../../sample-world/server/server.ts";
import { skipDrawing } from "./page-census.ts";

const sizes: Record<"phone" | "desktop", BrowserContextOptions> = {
  phone: { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true },
  desktop: { viewport: { width: 1440, height: 900 } },
};

export interface VisitOptions {
  size?: keyof typeof sizes;
  locale?: string;
  /** Plays the start-up film and asks for a sign-in, as in a tab's first visit. */
  withStartup?: boolean;
  /** A phone that saves data: no room is fetched ahead. */
  savesData?: boolean;
  /** A phone at the edge of the network: 1.6 Mbit/s, and 400 ms for each answer. */
  onThinLine?: boolean;
  /** Stays on the planet where a start lands; other visitors go on to the room beneath it at once. */
  onPlanet?: boolean;
  /** Nobody looks at the rooms: drawing them in software is a good part of a visit's cost. */
  unseen?: boolean;
  /** Gets the page before it loads. */
  before?(page: Page): Promise<unknown>;
}

export interface TestSite extends LocalServer {
  /** What the pages' scripts threw and nobody caught. */
  errors: string[];
  /** A new visitor's page at this address of the product website. */
  visit(path: string, options?: VisitOptions): Promise<Page>;
  /** Sends all visitors away, whose pages would go on fetching rooms ahead. */
  endVisits(): Promise<void>;
}

/**
 * The built site with all its services, on the origins that it was built for, and a browser that
 * finds them on this machine. Faults are switched on with `site.faults.add(…)`.
 */
export async function openBuiltSite(options: ServerOptions): Promise<TestSite> {
  const server = await startServer({ secure: true, ...options });
  const browser = await launch(server);
  const errors: string[] = [];
  return {
    ...server,
    errors,
    async visit(path, given = {}) {
      const { size = "phone", locale = "zh-CN", withStartup, onThinLine } = given;
      const context = await browser.newContext({ ...sizes[size], locale });
      await context.addInitScript(visitorScript(given));
      const page = await context.newPage();
      page.setDefaultTimeout(120_000);
      page.on("pageerror", (error) => errors.push(String(error)));
      if (onThinLine) await slowDown(page);
      await given.before?.(page);
      // On a busy machine the film is over before everything else has loaded.
      const waitUntil = withStartup ? "commit" : "load";
      await page.goto(new URL(path, server.origins.productWeb).href, { waitUntil });
      return page;
    },
    async endVisits() {
      await Promise.all(browser.contexts().map((context) => context.close()));
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}

const launch = (server: LocalServer): Promise<Browser> =>
  chromium.launch({ executablePath: findChromium(), args: browserOptions(server) });

/** With these, Chromium finds the site's origins on this machine. */
export function browserOptions({ port, origins, spki }: LocalServer): string[] {
  const hosts = new Set(Object.values(origins).map((origin) => new URL(origin).hostname));
  const rules = [...hosts].map((host) => `MAP ${host}:443 127.0.0.1:${port}`);
  return [
    `--host-resolver-rules=${rules.join(",")}`,
    // Unlike ignoring every certificate error, this leaves the HTTP cache on.
    `--ignore-certificate-errors-spki-list=${spki}`,
  ];
}

/** What a visitor's browser runs before each page. */
export function visitorScript(given: VisitOptions): string {
  const connection = {
    effectiveType: given.onThinLine ? "3g" : "4g",
    saveData: given.savesData === true,
  };
  return [
    // Run through tsx, as benches are, a function that is sent into the page calls this helper.
    "globalThis.__name ??= (value) => value",
    !given.withStartup && `(${markStartupSeen})()`,
    `(${connect})(${JSON.stringify(connection)})`,
    !given.onPlanet && `(${stepIntoRoom})()`,
    given.unseen && `(${skipDrawing})()`,
    `(${shiftClock})(${noonToday() - Date.now()})`,
  ]
    .filter(Boolean)
    .join(";\n");
}

/** What a tab remembers after the visitor has once chosen to look around as a guest. */
function markStartupSeen(): void {
  if (window.top !== window) return;
  sessionStorage.setItem("dravenly-startup-v1", "seen");
  sessionStorage.setItem("tolvane-startup-guest-choice-v1", "browse");
}

/** Presses the planet's back button as soon as a start has landed there and its film has gone. */
export function stepIntoRoom(): void {
  const step = () => document.querySelector<HTMLElement>(".plaza-active .hex-back")?.click();
  addEventListener("tolvane:startup-planet-ready", () => {
    if (!document.querySelector(".dravenly-startup-landing")) queueMicrotask(step);
    else addEventListener("marquil:startup-enter-complete", step, { once: true });
  });
}

/** The rooms' light follows their clock (UTC+8), but a test must not depend on the hour of its run. */
export const noonToday = () => new Date().setUTCHours(4, 0, 0, 0);

/** By the same amount at every load of a visit, whose clock so never runs backwards. */
function shiftClock(shift: number): void {
  const realNow = Date.now.bind(Date);
  Date.now = () => realNow() + shift;
}

/**
 * Fetching ahead depends on the connection, which the browser judges by how soon answers come, and
 * takes for none at all on a machine without a network.
 */
function connect(connection: { effectiveType: string; saveData: boolean }): void {
  Object.defineProperties(navigator, {
    onLine: { value: true },
    connection: { value: connection },
  });
}

async function slowDown(page: Page): Promise<void> {
  const devtools = await page.context().newCDPSession(page);
  const throughput = 200_000;
  await devtools.send("Network.emulateNetworkConditions", {
    offline: false,
    latency: 400,
    downloadThroughput: throughput,
    uploadThroughput: throughput,
  });
}

/** Waits until the shown room reports this state, such as "ready" or "error". */
export async function waitForRoom(page: Page, state: string): Promise<void> {
  await page.locator(`#viewport[data-load-state="${state}"]`).waitFor();
}
