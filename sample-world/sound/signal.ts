/** Sound as numbers: samples from −1 to 1, times in seconds, frequencies in hertz. */
import type { Random } from "../random.ts";

export const RATE = 44_100;
export const TURN = 2 * Math.PI;

export type Signal = Float32Array;
export type Stereo = [left: Signal, right: Signal];

export const frames = (seconds: number) => Math.round(seconds * RATE);

/** The frequency of a MIDI note: 60 is middle C. */
export const hertz = (note: number) => 440 * 2 ** ((note - 69) / 12);

export function render(seconds: number, sample: (time: number) => number): Signal {
  const signal = new Float32Array(frames(seconds));
  for (let at = 0; at < signal.length; at++) signal[at] = sample(at / RATE);
  return signal;
}

export const noise = (seconds: number, random: Random) => render(seconds, () => 2 * random() - 1);

export function silence(seconds: number): Stereo {
  return [new Float32Array(frames(seconds)), new Float32Array(frames(seconds))];
}

/** Rises from 0 to 1 over `seconds` without a corner, which would be heard as a click. */
export function rise(time: number, seconds: number): number {
  return time >= seconds ? 1 : time <= 0 ? 0 : 0.5 - 0.5 * Math.cos((Math.PI * time) / seconds);
}

/** The signal with its level following `level`. */
export function shape(signal: Signal, level: (time: number) => number): Signal {
  return signal.map((sample, at) => sample * level(at / RATE));
}

/** The signal beginning and ending in silence. */
export function fade(signal: Signal, attack: number, release: number): Signal {
  const end = (signal.length - 1) / RATE;
  return shape(signal, (time) => rise(time, attack) * rise(end - time, release));
}

/** Adds `signal` to `track`. What passes the end is cut, or with `wrap` sounds at the start. */
export function add(track: Signal, signal: Signal, { at = 0, gain = 1, wrap = false } = {}): void {
  const start = Math.max(0, frames(at));
  const count = wrap ? signal.length : Math.min(signal.length, track.length - start);
  for (let i = 0; i < count; i++) track[(start + i) % track.length] += signal[i] * gain;
}

/** `add` for two channels; `pan` runs from −1, left, to 1, right. */
export function place(
  track: Stereo,
  signal: Signal,
  { at = 0, gain = 1, pan = 0, wrap = false } = {},
): void {
  const angle = ((pan + 1) * Math.PI) / 4;
  add(track[0], signal, { at, wrap, gain: gain * Math.cos(angle) });
  add(track[1], signal, { at, wrap, gain: gain * Math.sin(angle) });
}

/** A filter of second order, by its coefficients over a0. */
export function biquad(signal: Signal, [b0, b1, b2, a1, a2]: readonly number[]): Signal {
  let first = 0;
  let second = 0;
  return signal.map((input) => {
    const output = b0 * input + first;
    first = b1 * input - a1 * output + second;
    second = b2 * input - a2 * output;
    return output;
  });
}

/** Lets through what lies below, above or around the frequency; a higher `q` is narrower. */
export function filter(
  signal: Signal,
  pass: "low" | "high" | "band",
  frequency: number,
  q = Math.SQRT1_2,
): Signal {
  const cos = Math.cos((TURN * frequency) / RATE);
  const alpha = Math.sin((TURN * frequency) / RATE) / (2 * q);
  const numerator = {
    low: [(1 - cos) / 2, 1 - cos, (1 - cos) / 2],
    high: [(1 + cos) / 2, -1 - cos, (1 + cos) / 2],
    band: [alpha, 0, -alpha],
  }[pass];
  return biquad(
    signal,
    [...numerator, -2 * cos, 1 - alpha].map((value) => value / (1 + alpha)),
  );
}
