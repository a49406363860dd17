import type { Page } from "playwright";
import { afterAll, afterEach, beforeAll, expect, inject } from "vitest";
import type { ServerOptions } from "../../sample-world/server/server.ts";
import { openBuiltSite, type TestSite } from "./built-site.ts";

export { type TestSite, type VisitOptions, waitForRoom } from "./built-site.ts";

/**
 * The site and the world that this test run has made, with a server and a browser of their own. A
 * resident has its room drawn thirty times a second, so there are none unless a test asks for them.
 */
export const openSite = (options: Partial<ServerOptions> = {}): Promise<TestSite> =>
  openBuiltSite({
    siteDir: inject("siteDir"),
    worldDir: inject("worldDir"),
    residents: false,
    pets: false,
    ...options,
  });

/** Open while the tests of a file run that calls `shareSite`. */
export let site: TestSite;

/** One site for all tests of a file. After each, visits and faults end, and no error may be left. */
export function shareSite(options?: Partial<ServerOptions>): void {
  beforeAll(async () => {
    site = await openSite(options);
  });
  afterEach(async () => {
    await site.endVisits();
    site.faults.clear();
    expect(site.errors.splice(0)).toEqual([]);
  });
  afterAll(() => site.close());
}

/** Keeps a picture for people to look at, in `test-results/`. */
export async function keepScreenshot(page: Page, name: string): Promise<void> {
  await page.screenshot({ path: `test-results/${name}.png` });
}
