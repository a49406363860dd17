/** What three pets cost the page, beside the resident of their room. */

import { petsOfRow } from "../sample-world/people/pet-casts.ts";
import { personPaths } from "../sample-world/people/publish-people.ts";
import { PEOPLE, PERSON_KEYS } from "../sample-world/people/roster.ts";
import { findPetChoice } from "../src/lib/game/pets/catalog/pet-catalog.ts";
import { told } from "../tests/harness/resident-page.ts";
import { buildBenchSite, openRoom } from "./bench-site.ts";
import type { BenchLine } from "./compare.ts";
import { longestTaskRatio, paintNothing, takeFrames, undrawn, usualMs } from "./script-time.ts";

const built = await buildBenchSite();
const site = await built.serve({ residents: true, pets: true });
export const close = built.close;

const ROAMING_MS = 60_000;
/** The first frames are the compiler's. */
const FRAMES = { warmUp: 848, round: 100 };

const [resident] = PERSON_KEYS;
const walkers = new URLSearchParams([
  ["person", site.origins.cnModelStore + personPaths(resident).model],
  ["clips", `/marquil-roam/assets/characters/${PEOPLE[resident].gender}-locomotion.glb`],
  ...petsOfRow(0).map(({ runtime_key }) => [
    "pet",
    `/marquil-roam/${findPetChoice(runtime_key)!.url}`,
  ]),
]);

async function enter() {
  const page = await openRoom(site, built.home, { savesData: true });
  await paintNothing(page);
  await page.locator('[data-presence-pets-reveal="prepared"]').waitFor({ timeout: 180_000 });
  return page;
}

/** A few frames at a call, so that the pets' decisions, which wait for promises, go on between them. */
async function usualFrameMs(
  play: (count: number) => Promise<number[]>,
  frames = FRAMES.round,
): Promise<number> {
  const times: number[] = [];
  while (times.length < frames) times.push(...(await play(4)));
  return usualMs(times);
}

/** Both sides play the same numbers of frames in turn. */
async function frameRatio(): Promise<number> {
  const home = await enter();
  const playHome = await takeFrames(home);
  const bare = await openRoom(site, `${built.bare(site)}&${walkers}`);
  const playBare = await takeFrames(bare);
  await undrawn(home, () => usualFrameMs(playHome, FRAMES.warmUp));
  await undrawn(bare, () => usualFrameMs(playBare, FRAMES.warmUp));
  const ratios: number[] = [];
  for (let round = 0; round < 5; round++)
    ratios.push((await usualFrameMs(playHome)) / (await usualFrameMs(playBare)));
  const { members } = await told(home, "pets");
  if (!members.some(({ distance }: { distance: number }) => distance > 0))
    throw new Error("No pet walked");
  await site.endVisits();
  return ratios.sort((a, b) => a - b)[2];
}

export default [
  { name: "pets-frame", atMost: 2.5, rounds: 1, ratio: frameRatio },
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
