/**
 * What a page asks of a phone's main thread. All times are the thread's own, and are held against a
 * fixed piece of script that runs in the same minute, so neither a busy nor a fast machine matters.
 */
import type { Page } from "playwright";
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

/** What of a browser's developer tools measures. Each driver of pages has a way to them. */
export interface DevTools {
  send(method: string, parameters?: object): Promise<unknown>;
  on(event: string, listener: (data: never) => void): unknown;
  off(event: string, listener: (data: never) => void): unknown;
}

export const devTools = (page: Page) =>
  page.context().newCDPSession(page) as Promise<unknown> as Promise<DevTools>;

/** The main thread's clock, which stands while others have the processor; milliseconds. */
async function threadClock(tools: DevTools) {
  await tools.send("Performance.enable", { timeDomain: "threadTicks" });
  return async () => {
    const { metrics } = (await tools.send("Performance.getMetrics")) as {
      metrics: { name: string; value: number }[];
    };
    return metrics.find(({ name }) => name === "ThreadTime")!.value * 1000;
  };
}

/** How many times longer the phone takes than this page takes just now. */
async function slowness(tools: DevTools): Promise<number> {
  const now = await threadClock(tools);
  const times: number[] = [];
  for (let round = 0; round < 20; round++) {
    const begun = await now();
    await tools.send("Runtime.evaluate", { expression: `(${calibrate})()` });
    times.push((await now()) - begun);
  }
  return PHONE_MS / median(times);
}

/** A clock that tells how long the phone would have taken for what `act` makes the page do. */
export async function phoneStopwatch(page: Page) {
  const tools = await devTools(page);
  const now = await threadClock(tools);
  return async (act: () => Promise<unknown>) => {
    const begun = await now();
    await act();
    const ms = (await now()) - begun;
    return ms * (await slowness(tools));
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
    // The browser brings a file into new memory. To touch that for the first time costs a virtual
    // machine some twenty times as much as the copying: 20 to 30 ms a megabyte in all, not so a phone.
    if (name === "ResourceReceivedData" && tasks.length) tasks[tasks.length - 1] = 0;
  }
  return tasks;
}

/** Notes what the browser's pages do from now on. What it answers ends that. */
async function trace(
  tools: DevTools,
  ...includedCategories: string[]
): Promise<() => Promise<TraceEvent[]>> {
  const events: TraceEvent[] = [];
  const keep = ({ value }: { value: TraceEvent[] }) => {
    for (const event of value) events.push(event);
  };
  tools.on("Tracing.dataCollected", keep);
  const complete = new Promise((resolve) => tools.on("Tracing.tracingComplete", resolve));
  const traceConfig = { includedCategories, excludedCategories: ["*"] };
  await tools.send("Tracing.start", { transferMode: "ReportEvents", traceConfig });
  return async () => {
    await tools.send("Tracing.end");
    await complete;
    tools.off("Tracing.dataCollected", keep);
    return events;
  };
}

/** Notes the tasks of the browser's pages from now on. What it answers ends that and judges them. */
export async function traceTasks(tools: DevTools, ...details: string[]) {
  // The least that tells of whole tasks: some, as the decoding of a picture, run no script.
  const stop = await trace(tools, "disabled-by-default-devtools.timeline", ...details);
  return async () => {
    const events = await stop();
    const factor = await slowness(tools);
    const tasks = taskTimes(events).map((ms) => ms * factor);
    if (!tasks.length) throw new Error("The trace tells of no task");
    return {
      longestMs: Math.max(...tasks),
      blockedMs: tasks.reduce((sum, ms) => sum + Math.max(0, ms - BLOCKING_MS), 0),
    };
  };
}

/** The longest task of `act` over 50 ms, but for those that only bring a file. */
export async function longestTaskRatio(
  tools: DevTools,
  act: () => Promise<unknown>,
): Promise<number> {
  const stop = await traceTasks(tools, "devtools.timeline");
  await act();
  const { longestMs } = await stop();
  return longestMs / BLOCKING_MS;
}

/** What the frames that `takeFrames` plays in `act` take of the main thread, without all that runs between them. */
export async function framesMs(page: Page, act: () => Promise<unknown>): Promise<number> {
  const tools = await devTools(page);
  const stop = await trace(tools, "devtools.timeline");
  await act();
  const calls = (await stop()).filter(
    ({ name, args }) => name === "FunctionCall" && args?.data?.functionName === "playedFrame",
  );
  if (!calls.length) throw new Error("The trace tells of no frame");
  const ms = calls.reduce((sum, { tdur = 0 }) => sum + tdur / 1000, 0);
  return ms * (await slowness(tools));
}
