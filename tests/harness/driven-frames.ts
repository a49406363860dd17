import type { Page } from "playwright";

export interface DrivenFrames {
  /** Plays this many frames, each a thirtieth of a second after the last. */
  play(count: number): Promise<void>;
  /** Plays until something matches the selector; throws after ten minutes of the page's time. */
  until(selector: string): Promise<void>;
  /** The same for a question, which is asked in the page and sees nothing but what it is given. */
  untilTrue<Given>(question: (given: Given) => boolean, given: Given): Promise<void>;
}

/** Runs in the page. Of the frames of one call only the last is painted. */
function takeOverFrames() {
  const gl = document.querySelector<HTMLCanvasElement>("#viewport canvas")!.getContext("webgl2")!;
  const cancelReal = cancelAnimationFrame.bind(window);
  const waiting = new Map<number, FrameRequestCallback>();
  let handle = 1e9;
  let now = 0;
  let paints = true;
  window.requestAnimationFrame = (callback) => {
    waiting.set(++handle, callback);
    return handle;
  };
  window.cancelAnimationFrame = (id) => waiting.delete(id) || cancelReal(id);
  const calls = gl as unknown as Record<string, (...args: unknown[]) => void>;
  for (const name of ["clear", "drawElements", "drawArrays"]) {
    const call = calls[name].bind(gl);
    calls[name] = (...args) => paints && call(...args);
  }

  async function frame(painted: boolean) {
    paints = painted;
    now = Math.max(now + 34, performance.now());
    for (const [id, callback] of [...waiting]) if (waiting.delete(id)) callback(now);
    await new Promise((resolve) => setTimeout(resolve));
  }

  return async (count: number, reached = () => false) => {
    for (let played = 1; played < count && !reached(); played++) await frame(false);
    const found = reached();
    await frame(true);
    return found;
  };
}

/** Takes the page's animation frames over, so that what moves does so however busy the machine is. */
export async function driveFrames(page: Page): Promise<DrivenFrames> {
  const player = await page.evaluateHandle(takeOverFrames);
  async function untilTrue<Given>(question: (given: Given) => boolean, given: Given) {
    const asked = JSON.stringify(given);
    const reached = await page.evaluateHandle<() => boolean>(`() => (${question})(${asked})`);
    if (!(await player.evaluate((run, reached) => run(18_000, reached), reached))) {
      throw new Error(`Never came to ${asked}`);
    }
  }
  return {
    play: async (count) => void (await player.evaluate((run, count) => run(count), count)),
    until: (selector) => untilTrue((wanted) => document.querySelector(wanted) !== null, selector),
    untilTrue,
  };
}
