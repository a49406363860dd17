/** One position of a contact: client pixels and event time in milliseconds. */
export type MotionSample = { x: number; y: number; time: number };

/** How far back a release looks to tell a flick from a stop. */
const WINDOW_MS = 100;

/**
 * Adds a sample to the recent ones. One sample at or before the 100 ms boundary always stays, so
 * that a tiny adjustment at lift-off cannot erase a whole flick.
 */
export function recordMotion(window: MotionSample[], sample: MotionSample): void {
  const last = window.at(-1);
  if (last && sample.time < last.time) return;
  if (last?.time === sample.time) window.pop();
  window.push(sample);
  while (window.length > 2 && sample.time - window[1]!.time >= WINDOW_MS) window.shift();
}

export type ReleaseMotion = {
  /** The finger still moved when it lifted. */
  recent: boolean;
  /** Pixels per millisecond over the last 100 ms, positive downwards. */
  velocity: number;
  /** How far the finger came back from its extreme during the last 100 ms. */
  reversal: number;
};

/** Where the finger was `WINDOW_MS` before the release, interpolated between samples. */
function motionAnchor(window: readonly MotionSample[], cutoff: number): MotionSample {
  let anchor = window[0]!;
  for (const sample of window.slice(1)) {
    if (sample.time > cutoff) {
      if (anchor.time >= cutoff) return anchor;
      const share = (cutoff - anchor.time) / (sample.time - anchor.time);
      return { ...anchor, y: anchor.y + (sample.y - anchor.y) * share, time: cutoff };
    }
    anchor = sample;
  }
  return anchor;
}

export function measureRelease(
  window: readonly MotionSample[],
  last: MotionSample,
  time: number,
  pullsUp: boolean,
): ReleaseMotion {
  const cutoff = time - WINDOW_MS;
  const anchor = motionAnchor(window, cutoff);
  const duration = time - anchor.time;
  const heights = window.filter((sample) => sample.time >= cutoff).map((sample) => sample.y);
  heights.push(anchor.y, last.y);
  return {
    recent: time >= last.time && time - last.time < WINDOW_MS,
    velocity: duration > 0 ? (last.y - anchor.y) / duration : 0,
    reversal: pullsUp ? last.y - Math.min(...heights) : Math.max(...heights) - last.y,
  };
}
