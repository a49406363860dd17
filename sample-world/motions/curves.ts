/** Values through the frames of a loop. */
import { MathUtils } from "three";
import type { Key } from "./notation.ts";

/** A value for each frame. After the last comes the first again. */
export type Curve = number[];

/** When the frames of one loop fall. */
export interface Timing {
  beats: number;
  /** The beat of each frame. */
  frames: number[];
  frameSeconds: number;
}

/** A key counted on through earlier and later loops. */
export function keyAt<Value>(
  keys: readonly Key<Value>[],
  index: number,
  beats: number,
): Key<Value> {
  const { beat, value } = keys[MathUtils.euclideanModulo(index, keys.length)];
  return { beat: beat + Math.floor(index / keys.length) * beats, value };
}

/** The last key at or before a beat of the loop; -1 is the last of the loop before. */
export const indexAt = (keys: readonly Key<unknown>[], beat: number) =>
  keys.findLastIndex((key) => key.beat <= beat);

/** The speed through a key: none where the value rests or turns back, so that nothing overshoots. */
function slopeAt(before: Key<number>, key: Key<number>, after: Key<number>): number {
  const coming = (key.value - before.value) / (key.beat - before.beat);
  const going = (after.value - key.value) / (after.beat - key.beat);
  return coming * going > 0 ? (2 * coming * going) / (coming + going) : 0;
}

/** A smooth curve through the keys. With `snap` it lingers on each and then hurries to the next. */
export function curveThrough(
  keys: readonly Key<number>[],
  { beats, frames }: Timing,
  snap = 0,
): Curve {
  return frames.map((beat) => {
    const index = indexAt(keys, beat);
    const [before, from, to, after] = [-1, 0, 1, 2].map((step) => keyAt(keys, index + step, beats));
    const span = to.beat - from.beat;
    // Quick figures have no time to linger.
    const wait = Math.min(0.5 * snap * span, Math.max(0, span - 0.5));
    const t = Math.max(0, (beat - from.beat - wait) / (span - wait));
    const flow = (1 - snap) * span * t * (1 - t);
    return (
      MathUtils.lerp(from.value, to.value, MathUtils.smoothstep(t, 0, 1)) +
      flow * ((1 - t) * slopeAt(before, from, to) - t * slopeAt(from, to, after))
    );
  });
}

const SUBSTEPS = 6;
const DAMPING = 0.62;

/**
 * The curve as a weight on a spring follows it: a little late, and swinging a little past each stop.
 * The lower `hertz`, the looser. It is pulled one frame early, so that accents stay on the beat.
 */
export function followed(curve: Curve, { frameSeconds }: Timing, hertz: number): Curve {
  const stiffness = 2 * Math.PI * hertz;
  const step = frameSeconds / SUBSTEPS;
  let place = curve[0];
  let speed = 0;
  const lap = () =>
    curve.map((_, frame) => {
      const pull = curve[(frame + 1) % curve.length];
      for (let n = 0; n < SUBSTEPS; n++) {
        speed += (stiffness ** 2 * (pull - place) - 2 * DAMPING * stiffness * speed) * step;
        place += speed * step;
      }
      return place;
    });
  // The first lap only brings the spring into the state in which the loop ends.
  lap();
  return lap();
}

/** Averaged over what lies `seconds` before and after: it sees a change coming. */
export function anticipated(curve: Curve, { frameSeconds }: Timing, seconds: number): Curve {
  const reach = Math.max(1, Math.round(seconds / frameSeconds));
  return curve.map((_, frame) => {
    let sum = 0;
    for (let step = -reach; step <= reach; step++) {
      sum += curve.at((frame + step) % curve.length)! * (1 + Math.cos((Math.PI * step) / reach));
    }
    return sum / (2 * reach);
  });
}
