/** What the dots cost a frame while the visitor turns the room. */
import { HOTSPOT_MODE_KEY } from "../src/mobile-opening/furniture/dots/hotspot-mode.ts";
import { buildBenchSite, openRoom } from "./bench-site.ts";
import type { BenchLine } from "./compare.ts";
import { takeFrames, usualMs } from "./script-time.ts";

const built = await buildBenchSite();
const site = await built.serve({ residents: true });
export const close = built.close;

/** The studio has the most to offer. */
const STUDIO = "b5419c1ab1e941c39ef1209d911505d6";

async function orbitRatio(): Promise<number> {
  const page = await openRoom(site, `/app/?room=${STUDIO}`, { savesData: true });
  await page.locator(".home-affordance--chair:not([hidden])").first().waitFor();
  const play = await takeFrames(page);

  async function orbitMs(mode: string): Promise<number> {
    await page.evaluate(
      ([key, value]) => {
        localStorage.setItem(key, value);
        dispatchEvent(new StorageEvent("storage", { key }));
      },
      [HOTSPOT_MODE_KEY, mode],
    );
    const times: number[] = [];
    for (let frame = 0; frame < 48; frame++) {
      await page.locator("#viewport").dispatchEvent("keydown", { key: "ArrowLeft" });
      times.push(...(await play(1)));
    }
    return usualMs(times);
  }

  const ratios: number[] = [];
  for (let round = 0; round < 7; round++)
    ratios.push((await orbitMs("dots")) / (await orbitMs("hidden")));
  await site.endVisits();
  // The first rounds are the compiler's.
  return ratios.slice(2).sort((a, b) => a - b)[2];
}

export default [
  { name: "furniture-orbit-frame", atMost: 1.2, rounds: 1, ratio: orbitRatio },
] satisfies BenchLine[];
