import { abortError } from "../../../lib/abort.ts";
import { clamp, finiteOr } from "../../../lib/numbers.ts";
import { yieldToTimers } from "../../../lib/yielding.ts";

export interface BudgetOptions {
  signal?: AbortSignal | null;
  /** Whether the work is still wanted; the work ends with an `AbortError` as soon as it isn't. */
  current?: () => boolean;
  /** How long the page's thread is kept at a time: 0.25 to 8 ms, 2 by default. */
  budgetMs?: number;
  /** Lets other work run; a zero-delay timer by default. */
  yieldControl?: (signal?: AbortSignal | null) => unknown;
}

/** Paces long work on the page's thread. */
export interface PreparationBudget {
  /** Throws when the work must end. */
  check(): void;
  /** Gives control back once. */
  yieldControl(): Promise<void>;
  /** Whether the time slice is used up and a rest is due. */
  isSpent(): boolean;
}

/** Pages that nobody sees draw no frames; work that waits for one goes on after this while. */
const LONGEST_REST_MS = 250;

/** Waits for the caller's yield, but not forever: other preparations queue behind this one. */
async function restUntil(yielded: unknown): Promise<void> {
  let stop: ReturnType<typeof setTimeout> | undefined;
  const longest = new Promise<void>((resolve) => {
    stop = setTimeout(resolve, LONGEST_REST_MS);
  });
  try {
    await Promise.race([yielded, longest]);
  } finally {
    clearTimeout(stop);
  }
}

export function preparationBudget(options: BudgetOptions = {}): PreparationBudget {
  const { signal, current, yieldControl = yieldToTimers } = options;
  const sliceMs = clamp(finiteOr(options.budgetMs, 2), 0.25, 8);
  let sliceEnd = performance.now() + sliceMs;
  function check() {
    signal?.throwIfAborted();
    if (current?.() === false) throw abortError("Geometry preparation owner changed");
  }
  return {
    check,
    isSpent: () => performance.now() >= sliceEnd,
    async yieldControl() {
      await restUntil(yieldControl(signal));
      check();
      sliceEnd = performance.now() + sliceMs;
    },
  };
}

/** Runs steps on the page's thread, slice by slice. Nothing can change but during a rest. */
export async function runWithin<Result>(
  steps: Iterator<unknown, Result>,
  budget: PreparationBudget,
): Promise<Result> {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    if (budget.isSpent()) await budget.yieldControl();
  }
}
