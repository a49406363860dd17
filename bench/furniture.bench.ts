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

  async function orbit(mode: string, arrow: string): Promise<number[]> {
    await page.evaluate(
      ([key, value]) => {
        localStorage.setItem(key, value);
        dispatchEvent(new StorageEvent("storage", { key }));
      },
      [HOTSPOT_MODE_KEY, mode],
    );
    const times: number[] = [];
    for (let frame = 0; frame < 12; frame++) {
      await page.locator("#viewport").dispatchEvent("keydown", { key: arrow });
      times.push(...(await play(1)));
    }
    // The first two also show or hide the dots.
    return times.slice(2);
  }

  const times = { dots: [] as number[], hidden: [] as number[] };
  // Short turns to and fro, or the two would see other sides of the room and other moments of its resident.
  for (let round = 0; round < 48; round++) {
    const turns = [["dots", "ArrowLeft"] as const, ["hidden", "ArrowRight"] as const];
    for (const [mode, arrow] of round % 2 ? turns.reverse() : turns) {
      const turn = await orbit(mode, arrow);
      // The first rounds are the compiler's.
      if (round >= 16) times[mode].push(...turn);
    }
  }
  await site.endVisits();
  return usualMs(times.dots) / usualMs(times.hidden);
}

export default [
  { name: "furniture-orbit-frame", atMost: 1.2, rounds: 1, ratio: orbitRatio },
] satisfies BenchLine[];
