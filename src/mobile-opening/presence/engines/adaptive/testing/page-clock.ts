/** The page's clock for Node: it runs what the engine puts off, and tells how long each piece took. */
import { readFileSync } from "node:fs";

/** Milliseconds that this thread has worked; what the system gave to others doesn't count. */
function threadMs(): number {
  try {
    return Number(readFileSync("/proc/thread-self/schedstat", "latin1").split(" ")[0]) / 1e6;
  } catch {
    const { user, system } = process.cpuUsage();
    return (user + system) / 1000;
  }
}

export interface Longest {
  ms: number;
  what: string;
}

/** In its place the browser's frames and tasks follow each other at once. */
export function createPageClock() {
  let begun = threadMs();
  let waiting = 0;
  let what = "";
  let longest: Longest = { ms: 0, what: "" };

  function lap() {
    const ms = threadMs() - begun;
    if (ms > longest.ms) longest = { ms, what };
    what = "planning";
    begun = threadMs();
  }

  const nextTask = () =>
    new Promise<void>((resolve) => {
      setImmediate(() => {
        lap();
        resolve();
      });
    });

  async function putOff() {
    waiting += 1;
    await nextTask();
    waiting -= 1;
  }

  const globals = {
    scheduler: { yield: putOff },
    requestAnimationFrame: (run: (now: number) => void) =>
      void putOff().then(() => run(performance.now())),
    cancelAnimationFrame() {},
  };

  return {
    globals,
    /** Runs a frame, and then all that it has put off. */
    async run(name: string, frame: () => void) {
      await nextTask();
      what = name;
      begun = threadMs();
      frame();
      do await nextTask();
      while (waiting);
    },
    /** Does something that isn't the engine's. */
    leaveOut<Result>(work: () => Result): Result {
      const start = threadMs();
      try {
        return work();
      } finally {
        begun += threadMs() - start;
      }
    },
    takeLongest() {
      const taken = longest;
      longest = { ms: 0, what: "" };
      return taken;
    },
  };
}
