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
const AT_THE_FRONT = { x: 205, y: 505 };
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

/** Only scripts are measured, and a machine without a GPU would spend its cores on the pixels. */
const paintNothing = (page: Page) =>
  page.evaluateHandle(() => {
    const gl = document.querySelector("canvas")!.getContext("webgl2")!;
    gl.enable(gl.RASTERIZER_DISCARD);
    return gl;
  });

/** Takes the page's frames over. What it answers plays some, thirty a second, and times each. */
async function takeFrames(page: Page) {
  const clock = await (await paintNothing(page)).evaluateHandle((gl) => {
    const waiting: FrameRequestCallback[] = [];
    window.requestAnimationFrame = (callback) => waiting.push(callback);
    return { gl, waiting, now: 0 };
  });
  await page.waitForTimeout(2000);
  return (count: number) =>
    clock.evaluate((own, length) => {
      own.now ||= performance.now();
      return Array.from({ length }, () => {
        own.now += 34;
        const begun = performance.now();
        for (const callback of own.waiting.splice(0)) callback(own.now);
        const ms = performance.now() - begun;
        // Each frame is complete on the GPU before the next begins.
        own.gl.readPixels(0, 0, 1, 1, own.gl.RGBA, own.gl.UNSIGNED_BYTE, new Uint8Array(4));
        return ms;
      });
    }, count);
}

/** Without the slowest quarter, which has met the machine's other work. */
function usualMs(times: number[]): number {
  const usual = times.sort((a, b) => a - b).slice(0, times.length * 0.75);
  return usual.reduce((sum, ms) => sum + ms) / usual.length;
}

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

/** In the thread's own time, which the machine's other work doesn't lengthen. */
async function longestTaskMs(): Promise<number> {
  const page = await enter();
  const browser = page.context().browser()!;
  const devtools = await page.context().newCDPSession(page);
  await paintNothing(page);
  // A visit's first touch starts the sound, whatever it meets.
  await page.touchscreen.tap(195, 180);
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
  const events: { name: string; tdur?: number }[] = trace.traceEvents;
  const scripts = events.filter(({ name }) => SCRIPT_EVENTS.test(name));
  return scripts.reduce((longest, { tdur = 0 }) => Math.max(longest, tdur / 1000), 0);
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
    ratio: async () => (await longestTaskMs()) / LONG_TASK_MS,
  },
  {
    name: "resident-first-draw",
    atMost: 1.6,
    ours: () => openOnce(inhabited, built.home),
    reference: () => openOnce(empty, built.home),
  },
] satisfies BenchLine[];
