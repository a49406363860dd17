/** Instruments with soft attacks. Each note begins and ends in silence and peaks near 1 or below. */
import type { Random } from "../random.ts";
import {
  fade,
  filter,
  frames,
  hertz,
  noise,
  RATE,
  render,
  rise,
  type Signal,
  shape,
  TURN,
} from "./signal.ts";

/** A MIDI note held for so many seconds; its sound is longer by its release. */
export type Instrument = (note: number, seconds: number) => Signal;

/** One mode of a struck body: hertz, level, and the seconds in which it falls to 1/e. */
export type Mode = readonly [frequency: number, level: number, decay: number];

/** A struck body. Each mode is a recurrence, which is far cheaper than a sine a sample. */
export function ring(modes: readonly Mode[], seconds: number): Signal {
  const signal = new Float32Array(frames(seconds));
  for (const [frequency, level, decay] of modes) {
    if (frequency > RATE * 0.45) continue;
    const step = (TURN * frequency) / RATE;
    const keep = Math.exp(-1 / (decay * RATE));
    const [pull, drag] = [2 * keep * Math.cos(step), keep * keep];
    let [before, now] = [0, level * keep * Math.sin(step)];
    for (let at = 1; at < signal.length; at++) {
      signal[at] += now;
      const next = pull * now - drag * before;
      before = now;
      now = next;
    }
  }
  return signal;
}

const overtones = (count: number) => Array.from({ length: count }, (_, index) => index + 1);

/** A piano with felt on its hammers: two strings a little apart, overtones that die first. */
export const piano: Instrument = (note, seconds) => {
  const base = hertz(note);
  const sustain = 2.2 * (260 / base) ** 0.45;
  const modes = overtones(9).flatMap((n): Mode[] => {
    const frequency = base * n * Math.sqrt(1 + 0.0003 * n * n);
    const level = 0.36 / n ** 1.35 / (1 + (frequency / 2200) ** 2);
    return [
      [frequency * 0.9994, level, sustain / n ** 0.7],
      [frequency * 1.0006, level, (0.3 * sustain) / n ** 0.7],
    ];
  });
  return fade(ring(modes, seconds + 0.5), 0.012, 0.5);
};

export const electricPiano: Instrument = (note, seconds) => {
  const speed = TURN * hertz(note);
  const tone = render(seconds + 0.4, (time) => {
    const bite = 0.35 + 1.1 * Math.exp(-time / 0.35);
    const level = 0.7 * Math.exp(-time / 1.7) * (1 + 0.1 * Math.sin(TURN * 4.2 * time));
    return level * Math.sin(speed * time + bite * Math.sin(speed * time));
  });
  return fade(tone, 0.012, 0.4);
};

/** A nylon string, plucked a fifth of the way along. */
export const guitar: Instrument = (note, seconds) => {
  const modes = overtones(12).map(
    (n): Mode => [hertz(note) * n, (0.75 * Math.sin(n * 0.63)) / n ** 1.7, 1.3 / n ** 0.85],
  );
  return fade(ring(modes, seconds + 0.4), 0.008, 0.4);
};

/** A metal bar under a soft mallet. */
export const bell: Instrument = (note, seconds) => {
  const base = hertz(note);
  const modes: Mode[] = [
    [base, 0.7, 1.1],
    [base * 2.003, 0.08, 0.6],
    [base * 3.99, 0.12, 0.25],
    [base * 9.2, 0.015, 0.06],
  ];
  return fade(ring(modes, seconds + 0.9), 0.008, 0.9);
};

/** A slow, warm chord voice. */
export const pad: Instrument = (note, seconds) => {
  const modes = [0.997, 1, 1.0035].flatMap((drift) =>
    overtones(4).map((n): Mode => [hertz(note) * n * drift, 0.2 / n ** 1.8, 30]),
  );
  return fade(ring(modes, seconds + 1.4), Math.min(1.2, seconds), 1.4);
};

export const bass: Instrument = (note, seconds) => {
  const modes = overtones(4).map((n): Mode => [hertz(note) * n, 0.65 / n ** 1.7, 1.6 / n]);
  return fade(ring(modes, seconds + 0.2), 0.018, 0.2);
};

export function kick(): Signal {
  const thud = render(0.32, (time) => {
    const turns = 48 * time + 2.2 * (1 - Math.exp(-time / 0.03));
    return Math.sin(TURN * turns) * Math.exp(-time / 0.09);
  });
  return fade(thud, 0.004, 0.08);
}

/** A stroke of noise around a frequency: a brush near 2500, a shaker near 7000, a breath below. */
export function brush(
  random: Random,
  { frequency = 2500, attack = 0.008, decay = 0.06, q = 0.8 } = {},
): Signal {
  const hiss = filter(noise(attack + 6 * decay, random), "band", frequency, q);
  const stroke = shape(
    hiss,
    (time) => rise(time, attack) * Math.exp(-Math.max(0, time - attack) / decay),
  );
  return fade(stroke, 0, decay);
}
