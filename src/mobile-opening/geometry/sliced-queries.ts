import { clamp } from "../../lib/numbers.ts";
import { yieldToTimers } from "../../lib/yielding.ts";
import type { GeometryQueries } from "./geometry-queries.ts";

export interface SliceOptions {
  signal?: AbortSignal | null;
  /** How long the page's thread is kept at a time: 0.05 to 2 ms, 2 by default. */
  budgetMs?: number;
  /** Lets other work run; a zero-delay timer by default. */
  yieldControl?: (signal?: AbortSignal | null) => unknown;
  now?: () => number;
}

/** Even with a clock that stands still, a slice ends. */
const MAX_STEPS = 64;

export const sliceLength = ({ budgetMs }: SliceOptions) => clamp(Number(budgetMs) || 2, 0.05, 2);

/**
 * Runs geometry queries that come as steps in short slices. Each slice is a batch, so it sees one
 * state of the room. `check` runs before each and after the last, and throws when the work must end.
 */
export async function runQueriesInSlices<Result>(
  steps: Generator<unknown, Result>,
  geometry: GeometryQueries,
  check: () => void,
  options: SliceOptions = {},
): Promise<Result> {
  const { signal, yieldControl = yieldToTimers, now = () => performance.now() } = options;
  const budgetMs = sliceLength(options);
  const runSlice = () => {
    check();
    const end = now() + budgetMs;
    let step = steps.next();
    for (let count = 1; !step.done && count < MAX_STEPS && now() < end; count += 1) {
      step = steps.next();
    }
    return step;
  };
  try {
    for (;;) {
      const step = geometry.batch(runSlice);
      if (step.done) {
        check();
        return step.value;
      }
      await yieldControl(signal);
    }
  } finally {
    steps.return(undefined as Result);
  }
}
