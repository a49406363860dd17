/** What a room with its resident and three pets asks of the page. */
import { told } from "../tests/harness/resident-page.ts";
import { buildBenchSite, openRoom } from "./bench-site.ts";
import { type BenchLine, leastOfThree, median } from "./compare.ts";
import { framesMs, longestTaskRatio } from "./phone-time.ts";
import { paintNothing, takeFrames, undrawn } from "./script-time.ts";
import { openUnwatchedBrowser } from "./unwatched-visit.ts";

const built = await buildBenchSite();
const site = await built.serve({ residents: true, pets: true });
export const close = built.close;

const ROAMING_MS = 60_000;
const REVEALED = '[data-presence-pets-reveal="prepared"]';
/** The first frames are the compiler's. */
const FRAMES = { warmUp: 848, round: 100 };

async function pictureMs(): Promise<number> {
  const page = await openRoom(site, built.home, { savesData: true });
  await paintNothing(page);
  await page.locator(REVEALED).waitFor({ timeout: 180_000 });
  const play = await takeFrames(page);
  await undrawn(page, () => play(FRAMES.warmUp));
  const rounds: number[] = [];
  for (let round = 0; round < 9; round++)
    rounds.push((await framesMs(page, () => play(FRAMES.round))) / FRAMES.round);
  const { members } = await told(page, "pets");
  if (!members.some(({ distance }: { distance: number }) => distance > 0))
    throw new Error("No pet walked");
  await site.endVisits();
  return median(rounds);
}

/** While they roam, pets read their motions, which a watched page would copy. */
async function longestWhileRoaming(): Promise<number> {
  const browser = await openUnwatchedBrowser(site);
  const { page, tools } = await browser.newPage({ savesData: true, unseen: true });
  await page.goto(new URL(built.home, site.origins.productWeb).href);
  await page.waitForSelector(REVEALED, { timeout: 180_000 });
  // What the arrival has left behind is cleared away some time in the first minute, whoever roams.
  await tools.send("HeapProfiler.collectGarbage");
  const roam = () => new Promise((resolve) => setTimeout(resolve, ROAMING_MS));
  const ratio = await longestTaskRatio(tools, roam);
  await browser.close();
  return ratio;
}

export default [
  { name: "pets-picture-ms", atMost: 9, rounds: 1, ratio: pictureMs },
  {
    name: "pets-longest-task",
    atMost: 1,
    rounds: 1,
    ratio: () => leastOfThree(longestWhileRoaming),
  },
] satisfies BenchLine[];
