/** The tour holds five compositions briefly and all later ones at leisure. Times are in seconds. */
const SHORT_HOLDS = 5;
const SHORT_HOLD = 5;
export const LONG_HOLD = 18;
const INTRO = SHORT_HOLDS * SHORT_HOLD;

export interface ShotTiming {
  /** Cuts so far. */
  sequence: number;
  /** Time since the last cut. */
  phase: number;
  duration: number;
}

export function ambientShotAt(seconds: number): ShotTiming {
  const time = Math.max(0, seconds);
  const [first, since, duration] =
    time < INTRO ? [0, time, SHORT_HOLD] : [SHORT_HOLDS, time - INTRO, LONG_HOLD];
  return { sequence: first + Math.floor(since / duration), phase: since % duration, duration };
}

export const holdStart = (sequence: number) =>
  sequence < SHORT_HOLDS ? sequence * SHORT_HOLD : INTRO + (sequence - SHORT_HOLDS) * LONG_HOLD;

/** The first long hold that shows the composition with this index, of `count`. */
export const longHoldOf = (index: number, count: number) =>
  SHORT_HOLDS + ((index - (SHORT_HOLDS % count) + count) % count);
