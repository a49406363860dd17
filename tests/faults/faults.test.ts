import { expect, test } from "vitest";
import type { Fault } from "../../sample-world/server/faults.ts";
import { touch } from "../harness/finger.ts";
import { shareSite, site } from "../harness/site.ts";
import { tryFault } from "./cell.ts";
import { REQUESTS } from "./requests.ts";

shareSite({ residents: true, pets: true });

/** One for each way in which a file comes; `npm run faults` tries all. */
test.each<[string, Fault]>([
  ["manifest", "cut"],
  ["pet model", "hotel"],
])("without its %s (%s) a visit goes on, says so, and has it back", async (name, fault) => {
  const wanted = REQUESTS.find((request) => request.name === name)!;
  expect(await tryFault(site, wanted, fault)).toEqual([]);
});

test("when a light and the resident's code fail, both offers can be pressed on a small phone", async () => {
  const mends = [
    site.faults.add("room-presence-delivery-", 404),
    site.faults.add(/(evening|night)_\w+_atlas/, 500),
  ];
  const page = await site.visit(`/app/?room=${site.world.rows[0].public_share_id}`, {
    savesData: true,
    before: (page) => page.setViewportSize({ width: 320, height: 568 }),
  });
  await page.locator("#retryRoom").waitFor();
  await page.locator("#timeSlider").press("End");
  const retryLighting = page.locator("#retryLighting");
  await retryLighting.waitFor();
  for (const mend of mends) mend();
  await page.locator("#retryRoom").click({ trial: true });
  await touch(retryLighting);
  await page.locator('#viewport[data-lighting-position="2"]').waitFor();
});
