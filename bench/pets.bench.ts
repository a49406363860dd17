/** What three pets cost the page, beside the resident of their room. */

import { told } from "../tests/harness/resident-page.ts";
import { buildBenchSite, openRoom } from "./bench-site.ts";
import { type BenchLine, median } from "./compare.ts";
import { framesMs, longestTaskRatio } from "./phone-time.ts";
import { paintNothing, takeFrames, undrawn } from "./script-time.ts";

const built = await buildBenchSite();
const site = await built.serve({ residents: true, pets: true });
export const close = built.close;

const ROAMING_MS = 60_000;
/** The first frames are the compiler's. */
const FRAMES = { warmUp: 848, round: 100 };

async function enter() {
  const page = await openRoom(site, built.home, { savesData: true });
  await paintNothing(page);
  await page.locator('[data-presence-pets-reveal="prepared"]').waitFor({ timeout: 180_000 });
  return page;
}

async function pictureMs(): Promise<number> {
  const page = await enter();
  const play = await takeFrames(page);
  await undrawn(page, () => play(FRAMES.warmUp));
  const rounds: number[] = [];
  for (let round = 0; round < 5; round++)
    rounds.push((await framesMs(page, () => play(FRAMES.round))) / FRAMES.round);
  const { members } = await told(page, "pets");
  if (!members.some(({ distance }: { distance: number }) => distance > 0))
    throw new Error("No pet walked");
  await site.endVisits();
  return median(rounds);
}

export default [
  { name: "pets-picture-ms", atMost: 9, rounds: 1, ratio: pictureMs },
  {
    name: "pets-longest-task",
    atMost: 1,
    rounds: 1,
    async ratio() {
      const page = await enter();
      return longestTaskRatio(page, () => page.waitForTimeout(ROAMING_MS));
    },
  },
] satisfies BenchLine[];
