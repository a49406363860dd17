/**
 * What a page asks of a phone's main thread. All times are the thread's own, and are held against a
 * fixed piece of script that runs in the same minute, so neither a busy nor a fast machine matters.
 */
import type { CDPSession, Page } from "playwright";
import { median } from "./compare.ts";

/** What `calibrate` takes on a phone of the middle class. */
const PHONE_MS = 100;
const BLOCKING_MS = 50;

/** Sorts, looks up and reckons, as the page's own scripts do. */
function calibrate(): number {
  let seed = 1;
  let sum = 0;
  for (let round = 0; round < 12; round++) {
    const items = Array.from({ length: 4000 }, (_, at) => {
      seed = (seed * 16807) % 2147483647;
      return { at, value: seed / 2147483647 };
    });
    items.sort((a, b) => a.value - b.value);
    const byKey = new Map(items.map((item) => [`${item.at % 997}`, item]));
    const lengths = new Float32Array(20_000);
    for (let at = 0; at < lengths.length; at++)
      lengths[at] = Math.sqrt(at * items[at % items.length].value);
    sum += byKey.size + lengths[lengths.length - 1];
  }
  return sum;
}

/** The main thread's clock, which stands while others have the processor; milliseconds. */
async function threadClock(page: Page) {
  const devtools: CDPSession = await page.context().newCDPSession(page);
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
  return async () => {
    const { metrics } = await devtools.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "ThreadTime")!.value * 1000;
  };
}

/** How many times longer the phone takes than this page takes just now. */
async function slowness(page: Page, now: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 9; round++) {
    const begun = await now();
    await page.evaluate(calibrate);
    times.push((await now()) - begun);
  }
  return PHONE_MS / median(times);
}

/** A clock that tells how long the phone would have taken for what `act` makes the page do. */
export async function phoneStopwatch(page: Page) {
  const now = await threadClock(page);
  return async (act: () => Promise<unknown>) => {
    const begun = await now();
    await act();
    const ms = (await now()) - begun;
    return ms * (await slowness(page, now));
  };
}

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  /** Microseconds. */
  ts: number;
  /** Microseconds of the thread's own time. */
  tdur?: number;
  args?: { name?: string; data?: PageFrame & { frames?: PageFrame[]; functionName?: string } };
}

interface PageFrame {
  processId?: number;
}

/** The tasks of the page's main thread; milliseconds. The browser has pages of its own. */
function taskTimes(events: readonly TraceEvent[]): number[] {
  const frames = events.flatMap(({ args }) => [args?.data, ...(args?.data?.frames ?? [])]);
  const processes = new Set(frames.map((frame) => frame?.processId));
  const thread = ({ pid, tid }: TraceEvent) => `${pid} ${tid}`;
  const mainThreads = new Set(
    events
      .filter(({ pid, args }) => args?.name === "CrRendererMain" && processes.has(pid))
      .map(thread),
  );
  const tasks: number[] = [];
  for (const event of [...events].sort((a, b) => a.ts - b.ts)) {
    if (!mainThreads.has(thread(event))) continue;
    const { name, tdur = 0 } = event;
    if (name === "RunTask") tasks.push(tdur / 1000);
    // Without a GPU, the page hands the canvas over pixel by pixel.
    if (name === "Commit" && tasks.length) tasks[tasks.length - 1] -= tdur / 1000;
  }
  return tasks;
}

/** Notes the tasks of the browser's pages from now on. What it answers ends that and judges them. */
export async function traceTasks(page: Page) {
  const browser = page.context().browser()!;
  // The least that tells of whole tasks: some, as the decoding of a picture, run no script.
  const categories = ["disabled-by-default-devtools.timeline"];
  await browser.startTracing(page, { categories });
  return async () => {
    const { traceEvents } = JSON.parse((await browser.stopTracing()).toString());
    const factor = await slowness(page, await threadClock(page));
    const tasks = taskTimes(traceEvents).map((ms) => ms * factor);
    return {
      longestMs: Math.max(...tasks),
      blockedMs: tasks.reduce((sum, ms) => sum + Math.max(0, ms - BLOCKING_MS), 0),
    };
  };
}

/** The longest task of `act` over 50 ms. It ends the visit. */
export async function longestTaskRatio(page: Page, act: () => Promise<unknown>): Promise<number> {
  const stop = await traceTasks(page);
  await act();
  const { longestMs } = await stop();
  await page.context().close();
  return longestMs / BLOCKING_MS;
}

/** What the frames that `takeFrames` plays in `act` take of the main thread, without all that runs between them. */
export async function framesMs(page: Page, act: () => Promise<unknown>): Promise<number> {
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: ["devtools.timeline"] });
  await act();
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString());
  const calls = (traceEvents as TraceEvent[]).filter(
    ({ name, args }) => name === "FunctionCall" && args?.data?.functionName === "playedFrame",
  );
  if (!calls.length) throw new Error("The trace tells of no frame");
  const ms = calls.reduce((sum, { tdur = 0 }) => sum + tdur / 1000, 0);
  return ms * (await slowness(page, await threadClock(page)));
}
