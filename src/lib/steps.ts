/**
 * Long work comes as steps: an iterator that pauses after each short piece. Whoever needs the result
 * now finishes them at once; on the page's thread they can be run slice by slice.
 */

/** Items that one piece of work handles; some ten microseconds. */
export const STEP_ITEMS = 1024;

const NO_PAUSE: readonly void[] = [];

function* pieces(from: number, to: number, work: (from: number, to: number) => void) {
  for (let at = from; at < to; at += STEP_ITEMS) {
    work(at, Math.min(at + STEP_ITEMS, to));
    yield;
  }
}

/** Runs `work` over a range: at once when it is short, else piece by piece with a pause after each. */
export function inSteps(
  from: number,
  to: number,
  work: (from: number, to: number) => void,
): Iterable<void> {
  if (to - from > STEP_ITEMS) return pieces(from, to, work);
  work(from, to);
  return NO_PAUSE;
}

/** Runs all steps at once. */
export function finish<Result>(steps: Iterator<unknown, Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}
