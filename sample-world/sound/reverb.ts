import { frames, RATE, type Stereo } from "./signal.ts";

/** Lengths of the delay lines in seconds, without a common measure so that no note rings out. */
const DELAYS = [0.0297, 0.0371, 0.0411, 0.0437, 0.0533, 0.0617, 0.0719, 0.0839];

export interface ReverbOptions {
  /** Until the room has fallen by 60 dB. */
  seconds?: number;
  wet?: number;
  /** The room's answer to the end sounds at the start, so that the track can be looped. */
  loop?: boolean;
}

/** The track in a room: eight damped delay lines that feed one another. */
export function reverb(
  dry: Stereo,
  { seconds = 2.4, wet = 0.3, loop = false }: ReverbOptions = {},
): Stereo {
  const lines = DELAYS.map((delay) => new Float32Array(frames(delay)));
  const keep = lines.map((line) => 10 ** ((-3 * line.length) / RATE / seconds));
  const heard = new Float64Array(lines.length);
  const result: Stereo = [dry[0].slice(), dry[1].slice()];
  const { length } = dry[0];
  const end = length + (loop ? frames(1.5 * seconds) : 0);
  for (let at = 0; at < end; at++) {
    let sum = 0;
    for (let n = 0; n < lines.length; n++) {
      heard[n] += 0.55 * (lines[n][at % lines[n].length] * keep[n] - heard[n]);
      sum += heard[n];
    }
    for (let n = 0; n < lines.length; n++) {
      const input = at < length ? dry[n % 2][at] : 0;
      lines[n][at % lines[n].length] = input + heard[n] - (2 * sum) / lines.length;
      result[n % 2][at % length] += (n & 2 ? -0.5 : 0.5) * wet * heard[n];
    }
  }
  return result;
}
