import { MathUtils } from "three";

/** Eases from 0 at 0 to exactly 1 at 1, and stays there outside. */
export const smooth = (t: number) => MathUtils.smoothstep(t, 0, 1);

/** A bump from 0 to 1 and back, which begins at `start`. All times in one unit. */
export const envelope = (x: number, start: number, rise: number, hold: number, fall: number) =>
  smooth((x - start) / rise) - smooth((x - start - rise - hold) / fall);
