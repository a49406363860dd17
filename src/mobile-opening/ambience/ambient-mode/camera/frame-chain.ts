import { clamp } from "../../../../lib/numbers.ts";

export interface FrameScheduling {
  request?(tick: (now: number) => void): number;
  cancel?(handle: number): void;
}

/** At most one pending animation frame. `step` gets the seconds since the last one, 0 after a stop. */
export function createFrameChain(
  scheduling: FrameScheduling,
  maxSeconds: number,
  step: (seconds: number) => void,
) {
  const { request = requestAnimationFrame, cancel = cancelAnimationFrame } = scheduling;
  let handle: number | undefined;
  let last: number | undefined;

  function tick(now: number) {
    const seconds = clamp((now - (last ?? now)) / 1000, 0, maxSeconds);
    handle = undefined;
    last = now;
    step(seconds);
  }

  return {
    next() {
      handle ??= request(tick);
    },
    stop() {
      if (handle !== undefined) cancel(handle);
      handle = last = undefined;
    },
    get pending() {
      return handle !== undefined;
    },
  };
}
