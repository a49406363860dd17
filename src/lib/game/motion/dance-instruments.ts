import type { Instrument } from "./dance-score-events.ts";

/** An oscillator, or the noise buffer. Lengths in seconds, `level` as a share of the note's. */
export interface Voice {
  wave: OscillatorType | "noise";
  seconds: number;
  level: number;
  hertz?: number;
  glideTo?: number;
  filter?: { type: BiquadFilterType; hertz: number };
  /** Seconds after the note's start. */
  late?: number;
}

const tone = (
  wave: OscillatorType,
  hertz: number,
  seconds: number,
  level: number,
  lowPass?: number,
): Voice => ({
  wave,
  hertz,
  seconds,
  level,
  filter: lowPass ? { type: "lowpass", hertz: lowPass } : undefined,
});

const noise = (
  type: BiquadFilterType,
  hertz: number,
  seconds: number,
  level: number,
  late = 0,
): Voice => ({ wave: "noise", seconds, level, filter: { type, hertz }, late });

/** The voices of a note of frequency `f` that lasts `d` seconds. */
export const INSTRUMENTS: Record<Instrument, (f: number, d: number) => Voice[]> = {
  kick: () => [{ ...tone("sine", 138, 0.24, 1), glideTo: 42 }],
  snare: () => [noise("bandpass", 1600, 0.12, 1), tone("triangle", 175, 0.07, 0.25)],
  clap: () => [0, 0.012, 0.025].map((late) => noise("bandpass", 2100, 0.055, 0.6, late)),
  hat: () => [noise("highpass", 6500, 0.035, 1)],
  shaker: () => [noise("highpass", 4200, 0.065, 1)],
  tom: (f) => [{ ...tone("sine", 2 * f, 0.13, 1), glideTo: f }],
  bass: (f, d) => [tone("triangle", f, d, 1, 750), tone("sine", f / 2, d, 0.18)],
  chip: (f, d) => [tone("square", f, d, 0.55, 3200)],
  bell: (f, d) => [
    tone("sine", f, d, 1),
    tone("sine", 2.76 * f, 0.45 * d, 0.35),
    tone("sine", 4.07 * f, 0.2 * d, 0.1),
  ],
  reed: (f, d) => [tone("triangle", f, d, 0.75), tone("sine", 2 * f, 0.6 * d, 0.2)],
  brass: (f, d) => [tone("sawtooth", f, d, 0.4, 1700), tone("triangle", 1.004 * f, d, 0.28)],
  keys: (f, d) => [tone("triangle", f, d, 0.7), tone("sine", 2 * f, 0.3 * d, 0.25)],
  pluck: (f, d) => [tone("sine", f, d, 1), tone("triangle", 3 * f, 0.28 * d, 0.28)],
};

/** The same 0.4 s of white noise every time. */
export function createNoiseBuffer(context: BaseAudioContext): AudioBuffer {
  const buffer = context.createBuffer(1, Math.ceil(context.sampleRate * 0.4), context.sampleRate);
  const samples = buffer.getChannelData(0);
  let state = 197901;
  for (let at = 0; at < samples.length; at++) {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    samples[at] = state / 2 ** 31 - 1;
  }
  return buffer;
}
