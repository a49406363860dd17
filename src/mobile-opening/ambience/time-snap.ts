import { clampLight } from "../../lib/lights.ts";
import { finiteOr } from "../../lib/numbers.ts";

/** A stop catches the thumb this close, in slider units, and lets go beyond `RELEASE`. */
const CATCH = 0.04;
const RELEASE = 0.06;

/** The slider's light magnetism at each light, for pointer drags only. */
export function createTimeSnap() {
  let held: number | undefined;
  const within = (position: number, stop: number, reach: number) =>
    Math.abs(position - stop) <= reach + Number.EPSILON;

  return {
    /** The position to use for a raw slider value. */
    move(value: number | string): number {
      const position = clampLight(finiteOr(Number(value), 0));
      if (held !== undefined && within(position, held, RELEASE)) return held;
      const nearest = Math.round(position);
      held = within(position, nearest, CATCH) ? nearest : undefined;
      return held ?? position;
    },
    reset() {
      held = undefined;
    },
  };
}
