/** What a resident costs the page: in each frame, before the first picture, and after a tap. */
import type { Page } from "playwright";
import { personPaths } from "../sample-world/people/publish-people.ts";
import { PEOPLE, PERSON_KEYS } from "../sample-world/people/roster.ts";
import { told } from "../tests/harness/resident-page.ts";
import { buildBenchSite, openOnce, openRoom } from "./bench-site.ts";
import type { BenchLine } from "./compare.ts";

const built = await buildBenchSite();
const inhabited = await built.serve({ residents: true });
const empty = await built.serve({ residents: false });
export const close = built.close;

/** On a phone's screen, in the first room. */
const BY_THE_WINDOW = { x: 95, y: 425 };
const SOFA = { x: 262, y: 372 };

const LONG_TASK_MS = 50;
const SCRIPT_EVENTS = /^(FunctionCall|RunMicrotasks|EventDispatch|TimerFire|FireAnimationFrame)$/;
const ARRIVED = '#viewport[data-presence-tap-result*="arrived"]';
const SEATED = '#viewport[data-presence-routine="relax"]';

const [resident] = PERSON_KEYS;
const walker = new URLSearchParams({
  person: inhabited.origins.cnModelStore + personPaths(resident).model,
  clips: `/marquil-roam/assets/characters/${PEOPLE[resident].gender}-locomotion.glb`,
});

const enter = () => openRoom(inhabited, built.home, { savesData: true });

/** Takes the page's frames over, and plays them at thirty a second; the GPU's time isn't counted. */
async function scriptMsPerFrame(page: Page, tap?: typeof SOFA): Promise<number> {
  await page.evaluate(() => {
    const waiting: FrameRequestCallback[] = [];
    window.requestAnimationFrame = (callback) => waiting.push(callback);
    Object.assign(window, { waiting });
  });
  if (tap) await page.touchscreen.tap(tap.x, tap.y);
  await page.waitForTimeout(1500);
  const times = await page.evaluate(() => {
    const { waiting } = window as unknown as { waiting: FrameRequestCallback[] };
    const gl = document.querySelector("canvas")!.getContext("webgl2")!;
    const start = performance.now();
    return Array.from({ length: 50 }, (_, frame) => {
      const begun = performance.now();
      for (const callback of waiting.splice(0)) callback(start + frame * 34);
      const ms = performance.now() - begun;
      gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4));
      return ms;
    });
  });
  if (tap && !(await told(page, "presenceLastTap")).accepted) throw new Error("Nobody walked");
  await page.context().close();
  // The first frames compile; the slowest of the others have met a busy machine.
  const usual = times
    .slice(10)
    .sort((a, b) => a - b)
    .slice(0, 30);
  return usual.reduce((sum, ms) => sum + ms) / usual.length;
}

/** In the thread's own time, which the machine's other work doesn't lengthen. */
async function longestTaskMs(): Promise<number> {
  const page = await enter();
  const browser = page.context().browser()!;
  const devtools = await page.context().newCDPSession(page);
  await page.waitForTimeout(3000);
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  await browser.startTracing(page, { categories: ["devtools.timeline", "v8.execute"] });
  for (const [{ x, y }, end] of [
    [BY_THE_WINDOW, ARRIVED],
    [SOFA, SEATED],
  ] as const) {
    await page.touchscreen.tap(x, y);
    await page.locator(end).waitFor({ timeout: 180_000 });
  }
  const trace = JSON.parse((await browser.stopTracing()).toString());
  await page.context().close();
  const events: { name: string; tdur?: number; args: { data?: { url?: string } } }[] =
    trace.traceEvents;
  const scripts = events.filter(({ name }) => SCRIPT_EVENTS.test(name));
  if (process.env.TOP)
    console.log(
      scripts
        .sort((a, b) => (b.tdur ?? 0) - (a.tdur ?? 0))
        .slice(0, 12)
        .map((e) => JSON.stringify([e.name, e.tdur, e.args.data]))
        .join("\n"),
    );
  return scripts.reduce((longest, { tdur = 0 }) => Math.max(longest, tdur / 1000), 0);
}

export default [
  {
    name: "resident-frame",
    atMost: 2,
    rounds: 3,
    async ratio() {
      const ours = await scriptMsPerFrame(await enter(), BY_THE_WINDOW);
      const bare = await openRoom(inhabited, `${built.bare(inhabited)}&${walker}`);
      const theirs = await scriptMsPerFrame(bare);
      if (process.env.TOP) console.log(ours, theirs);
      return ours / theirs;
    },
  },
  {
    name: "resident-longest-task",
    atMost: 1,
    rounds: 1,
    ratio: async () => (await longestTaskMs()) / LONG_TASK_MS,
  },
  {
    name: "resident-first-draw",
    atMost: 1.6,
    ours: () => openOnce(inhabited, built.home),
    reference: () => openOnce(empty, built.home),
  },
] satisfies BenchLine[];
