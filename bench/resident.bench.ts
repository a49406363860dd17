/** What a resident costs the page: in each frame, before the first picture, and after a tap. */
import { personPaths } from "../sample-world/people/publish-people.ts";
import { PEOPLE, PERSON_KEYS } from "../sample-world/people/roster.ts";
import { told } from "../tests/harness/resident-page.ts";
import { buildBenchSite, openOnce, openRoom } from "./bench-site.ts";
import type { BenchLine } from "./compare.ts";
import { longestTaskRatio, paintNothing, takeFrames, usualMs } from "./script-time.ts";

const built = await buildBenchSite();
const inhabited = await built.serve({ residents: true });
const empty = await built.serve({ residents: false });
export const close = built.close;

/** On a phone's screen, in the first room. */
const BY_THE_WINDOW = { x: 95, y: 425 };
const AT_THE_FRONT = { x: 205, y: 505 };
const SOFA = { x: 262, y: 372 };

const ARRIVED = '#viewport[data-presence-tap-result*="arrived"]';
const SEATED = '#viewport[data-presence-routine="relax"]';

const [resident] = PERSON_KEYS;
const walker = new URLSearchParams({
  person: inhabited.origins.cnModelStore + personPaths(resident).model,
  clips: `/marquil-roam/assets/characters/${PEOPLE[resident].gender}-locomotion.glb`,
});

const enter = () => openRoom(inhabited, built.home, { savesData: true });

/** The resident walks to and fro; both sides play the same numbers of frames in turn. */
async function frameRatio(): Promise<number> {
  const home = await enter();
  const playHome = await takeFrames(home);
  const bare = await openRoom(inhabited, `${built.bare(inhabited)}&${walker}`);
  const playBare = await takeFrames(bare);
  const ratios: number[] = [];
  for (let walk = 0; walk < 8; walk++) {
    const { x, y } = walk % 2 ? AT_THE_FRONT : BY_THE_WINDOW;
    await home.touchscreen.tap(x, y);
    await home.locator(`#viewport[data-presence-tap-sequence="${walk + 1}"]`).waitFor();
    if (!(await told(home, "presenceLastTap")).accepted) throw new Error("Nobody walked");
    const [ours, theirs] = [usualMs(await playHome(48)), usualMs(await playBare(48))];
    ratios.push(ours / theirs);
    await playHome(30);
  }
  await inhabited.endVisits();
  // The first walks are the compiler's.
  return ratios.slice(3).sort((a, b) => a - b)[2];
}

async function longestTaskAfterTaps(): Promise<number> {
  const page = await enter();
  await paintNothing(page);
  // A visit's first touch starts the sound, whatever it meets.
  await page.touchscreen.tap(195, 180);
  await page.waitForTimeout(3000);
  return longestTaskRatio(page, async () => {
    for (const [{ x, y }, end] of [
      [BY_THE_WINDOW, ARRIVED],
      [SOFA, SEATED],
    ] as const) {
      await page.touchscreen.tap(x, y);
      await page.locator(end).waitFor({ timeout: 180_000 });
    }
  });
}

export default [
  {
    name: "resident-frame",
    atMost: 2,
    rounds: 1,
    ratio: frameRatio,
  },
  {
    name: "resident-longest-task",
    atMost: 1,
    rounds: 1,
    ratio: longestTaskAfterTaps,
  },
  {
    name: "resident-first-draw",
    atMost: 1.6,
    rounds: 5,
    ours: () => openOnce(inhabited, built.home),
    reference: () => openOnce(empty, built.home),
  },
] satisfies BenchLine[];
