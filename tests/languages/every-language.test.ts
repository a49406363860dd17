import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { openSite, type TestSite } from "../harness/site.ts";
import { createWalker } from "./walker.ts";
import { WALKS } from "./walks.ts";

let site: TestSite;
beforeAll(async () => {
  site = await openSite({ residents: true, pets: true });
});
afterEach(() => site.endVisits());
afterAll(() => site.close());

test.each(Object.entries(WALKS))(
  "%s: whole, translated and accessible in German, Portuguese, Thai and Japanese at 320 px",
  async (_, walk) => {
    const flaws: string[] = [];
    await walk(createWalker(site, { flaw: (line) => flaws.push(line) }));
    expect([...flaws, ...site.errors.splice(0)]).toEqual([]);
  },
);
