import { abortError } from "./abort.ts";
import { clamp } from "./numbers.ts";

type Signal = AbortSignal | null | undefined;

/** Lets other work run between two slices of a long one. Fails with the reason of an aborted signal. */
export type Yield = (signal?: Signal) => Promise<void>;

/** Starts to wait for something, and answers how to stop waiting. */
type Wait = (done: () => void, fail: (error: unknown) => void) => (() => void) | undefined;

/** Settles with the wait or the signal, whichever comes first, and leaves nothing behind. */
export function untilAborted(signal: Signal, wait: Wait): Promise<void> {
  return new Promise((resolve, reject) => {
    const reason = () => signal?.reason ?? abortError();
    if (signal?.aborted) return reject(reason());
    const settle = (outcome: () => void) => {
      signal?.removeEventListener("abort", abort);
      stop?.();
      outcome();
    };
    const fail = (error: unknown) => settle(() => reject(error));
    const abort = () => fail(reason());
    const stop = wait(() => settle(resolve), fail);
    signal?.addEventListener("abort", abort);
  });
}

/** WebKit loses a message that is on its way when the page is left and kept for the way back. */
const MESSAGE_LOST_AFTER_MS = 100;

/** Unlike the scheduler's own yield, whose work goes before frames, this takes its turn among them. */
const nextMessage: Wait = (done) => {
  const hasChannels = typeof MessageChannel !== "undefined";
  const timer = setTimeout(done, hasChannels ? MESSAGE_LOST_AFTER_MS : 0);
  if (!hasChannels) return () => clearTimeout(timer);
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = done;
  port2.postMessage(null);
  return () => {
    clearTimeout(timer);
    port1.onmessage = null;
    port1.close();
    port2.close();
  };
};

const nextTask: Wait = (done, fail) => {
  const scheduler = (globalThis as { scheduler?: { yield?: () => Promise<void> } }).scheduler;
  if (!scheduler?.yield) return nextMessage(done, fail);
  scheduler.yield().then(done, fail);
};

const nextFrame: Wait = (done) => {
  const frame = requestAnimationFrame(done);
  return () => cancelAnimationFrame(frame);
};

/** A page that draws no frames goes on after this while. */
const LONGEST_PAINT_WAIT_MS = 100;

const nextPaint: Wait = (done, fail) => {
  let timer = setTimeout(done, LONGEST_PAINT_WAIT_MS);
  const afterFrame = () => {
    clearTimeout(timer);
    timer = setTimeout(done);
  };
  const cancelFrame = hasFrames() ? nextFrame(afterFrame, fail) : undefined;
  return () => {
    clearTimeout(timer);
    cancelFrame?.();
  };
};

const hasFrames = () => typeof requestAnimationFrame === "function";

/** Ends the current task so that input and timers may run; does not wait for a paint. */
export const yieldSeatPreparation: Yield = (signal) => untilAborted(signal, nextTask);

/** The same for work that can't be aborted. */
export const yieldTask = () => yieldSeatPreparation();

/** Answers a pause between steps, which is taken once they have kept the thread so long: a phone, four times. */
export function createPause(sliceMs = 6): () => Promise<void> {
  let sliceEnd = performance.now() + sliceMs;
  return async () => {
    if (performance.now() < sliceEnd) return;
    await yieldTask();
    sliceEnd = performance.now() + sliceMs;
  };
}

/** Waits until the page has painted, or for 100 ms where it doesn't. */
export const yieldPaint: Yield = (signal) => untilAborted(signal, nextPaint);

export interface PacedYieldOptions {
  /** Work between two paints: 2 to 8 ms, 6 by default. */
  frameBudgetMs?: number;
  now?: () => number;
}

/** Whoever waits this long for a frame has the page's thread idle while a slow picture is drawn. */
const SLOW_FRAME_MS = 100;
/** However long a hidden page has drawn no frames. */
const LONGEST_WORK_MS = 1000;

/**
 * Yields one task at every call, and first waits for `yieldFrame` when the frame's budget is spent.
 * Beside slow pictures work may take as long as the last one did: one budget a picture would leave a
 * heavy room's page idle for most of a minute.
 */
export function createResourcePreparationYield({
  yieldFrame,
  frameBudgetMs,
  now = () => performance.now(),
}: PacedYieldOptions & { yieldFrame: (signal?: Signal) => unknown }): Yield {
  if (typeof yieldFrame !== "function") {
    throw new TypeError("Resource preparation requires a bounded paint yield");
  }
  const budgetMs = clamp(Number(frameBudgetMs) || 6, 2, 8);
  let workMs = budgetMs;
  let frameStart = now();
  return async (signal) => {
    const start = now();
    const isSpent = !signal?.aborted && start - frameStart >= workMs;
    if (isSpent) {
      await yieldFrame(signal);
      const waitMs = now() - start;
      workMs = waitMs < SLOW_FRAME_MS ? budgetMs : Math.min(waitMs, LONGEST_WORK_MS);
    }
    await untilAborted(signal, workMs > budgetMs ? nextMessage : nextTask);
    // Only now is the frame drawn. Charged to the work, a slow one would leave it one slice a frame.
    if (isSpent) frameStart = now();
    signal?.throwIfAborted();
  };
}

/** The same with bare animation frames: on a hidden page the work rests until the page is shown. */
export const createSeatPreparationYield = (options: PacedYieldOptions = {}): Yield =>
  createResourcePreparationYield({
    ...options,
    yieldFrame: (signal) => hasFrames() && untilAborted(signal, nextFrame),
  });

/** Lets everything else that waits have its turn. */
export const yieldToTimers = () => new Promise<void>((resolve) => setTimeout(resolve));

/**
 * Resolves once the page has nothing more urgent to do, or after `timeoutMs`. Phones that can't tell
 * get a painted frame between two pieces of work.
 */
export function whenIdle(timeoutMs: number): Promise<void> {
  if (typeof requestIdleCallback !== "function") return yieldPaint();
  return new Promise((resolve) => {
    requestIdleCallback(() => resolve(), { timeout: timeoutMs });
  });
}
