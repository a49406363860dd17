import { yieldToTimers } from "../../../lib/yielding.ts";

/** What a preparation cost; milliseconds. */
export interface PreparationMetrics {
  chunks: number;
  yields: number;
  maxChunkMs: number;
  /** Steps that alone took longer than the budget. */
  budgetOverruns: number;
  totalMs: number;
  yieldWaitMs: number;
  maxYieldWaitMs: number;
  computeMs: number;
  budgetMs: number;
}

export interface PreparationOptions<Progress> {
  /** How long the page's thread is kept at a time. */
  budgetMs?: number;
  now?: () => number;
  /** Lets other work run; a zero-delay timer by default. */
  yieldTask?: () => Promise<void>;
  isCurrent?: () => boolean;
  /** Hears of the work at most five times a second. */
  onProgress?: (progress: Progress) => void;
}

const PROGRESS_MS = 200;

/** Runs steps on the page's thread in short slices and tells what that cost. */
export async function runBedPreparation<Progress, Value>(
  iterator: Iterator<Progress, Value>,
  options: PreparationOptions<Progress> = {},
): Promise<{ value: Value; metrics: PreparationMetrics }> {
  const { budgetMs = 4, now = () => performance.now(), isCurrent = () => true } = options;
  const counts = { chunks: 0, yields: 0, maxChunkMs: 0, budgetOverruns: 0 };
  const waits = { yieldWaitMs: 0, maxYieldWaitMs: 0 };
  const start = now();
  let sliceStart = start;
  let reportedAt = start;
  for (;;) {
    if (!isCurrent()) {
      iterator.return?.();
      throw new Error("Preparation replaced");
    }
    const stepStart = now();
    const step = iterator.next();
    const stepEnd = now();
    counts.chunks += 1;
    counts.maxChunkMs = Math.max(counts.maxChunkMs, stepEnd - stepStart);
    if (stepEnd - stepStart > budgetMs) counts.budgetOverruns += 1;
    if (step.done) {
      const totalMs = stepEnd - start;
      const computeMs = totalMs - waits.yieldWaitMs;
      return { value: step.value, metrics: { ...counts, ...waits, totalMs, computeMs, budgetMs } };
    }
    if (stepEnd - reportedAt > PROGRESS_MS) {
      reportedAt = stepEnd;
      options.onProgress?.(step.value);
    }
    if (stepEnd - sliceStart < budgetMs) continue;
    await (options.yieldTask ?? yieldToTimers)();
    sliceStart = now();
    counts.yields += 1;
    waits.yieldWaitMs += sliceStart - stepEnd;
    waits.maxYieldWaitMs = Math.max(waits.maxYieldWaitMs, sliceStart - stepEnd);
  }
}
