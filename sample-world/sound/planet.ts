/** What is heard at the planet: two layers of music, the wind of its turning, and the fold. */
import { between, pick, type Random } from "../random.ts";
import { bell, pad, piano } from "./instruments.ts";
import { levelled } from "./loudness.ts";
import { reverb } from "./reverb.ts";
import {
  add,
  fade,
  filter,
  frames,
  noise,
  place,
  render,
  rise,
  type Signal,
  type Stereo,
  shape,
  silence,
  TURN,
} from "./signal.ts";

/**
 * The layers loop each by itself and drift apart, so they have no beat and keep to the five notes
 * of one scale: whatever meets, agrees.
 */
const CHORDS = [
  [50, 57, 64, 66, 69],
  [47, 54, 62, 66, 69],
  [52, 59, 62, 66, 71],
  [45, 57, 59, 64, 69],
];
const CHORD_SECONDS = 9;
const TUNE = [69, 71, 74, 76, 78, 81, 83, 86];

/** What still rings at the end sounds on at the start; the ends fade, as players leave a gap there. */
function inSpace(dry: Stereo, lufs: number): Stereo {
  const wet = reverb(dry, { seconds: 5, wet: 0.45, loop: true });
  return levelled(wet.map((channel) => fade(channel, 0.1, 0.1)) as Stereo, lufs);
}

export function planetCarpet(): Stereo {
  const track = silence(CHORDS.length * CHORD_SECONDS);
  for (const [bar, chord] of CHORDS.entries()) {
    for (const [n, note] of chord.entries()) {
      const voice = fade(pad(note, CHORD_SECONDS + 0.5), 2.5, 2.5);
      const at = bar * CHORD_SECONDS + 0.2 * n;
      place(track, voice, { at, pan: n % 2 ? 0.6 : -0.6, wrap: true });
    }
  }
  return inSpace(track, -18);
}

/** Short phrases that wander up and down the scale, with air between them. */
export function planetChimes(random: Random): Stereo {
  const track = silence(47);
  let step = 2;
  for (let at = 0.9; at < 40; at += between(random, 1.6, 3)) {
    place(track, piano(TUNE[step] - 12, 3), { at, gain: 0.45, pan: -0.2 });
    for (let left = pick(random, [2, 3, 4]); left > 0; left--) {
      const pan = between(random, -0.6, 0.6);
      place(track, bell(TUNE[step], 2), { at, gain: between(random, 0.25, 0.4), pan });
      step = Math.abs(step + pick(random, [-2, -1, 1, 2])) % TUNE.length;
      at += pick(random, [0.45, 0.45, 0.9]);
    }
  }
  return inSpace(track, -20);
}

/** Ten seconds that loop without a seam, in the range that a phone's loudspeaker can play. */
export function planetWind(random: Random): Signal {
  const seconds = 10;
  const wind = new Float32Array(frames(seconds));
  for (const [frequency, gusts, gain] of [
    [380, 3, 1],
    [800, 4, 0.6],
    [1900, 7, 0.25],
  ]) {
    const once = noise(seconds, random);
    const twice = render(2 * seconds, (time) => once[frames(time) % once.length]);
    const band = filter(twice, "band", frequency, 0.9).slice(once.length);
    add(
      wind,
      shape(band, (time) => 1 + 0.3 * Math.sin((TURN * gusts * time) / seconds)),
      { gain },
    );
  }
  return levelled([wind], -27)[0];
}

/** A breath that sweeps through the fold under a run of bells: up to the map, down to the planet. */
export function planetFold(random: Random, rising: boolean): Stereo {
  const track = silence(2.4);
  const inOrder = <T>(items: T[]) => (rising ? items : items.reverse());
  for (const [n, frequency] of inOrder([350, 600, 1000, 1700, 2600]).entries()) {
    const air = filter(noise(0.8, random), "band", frequency, 1.4);
    const breath = shape(air, (time) => rise(time, 0.4) * rise(0.8 - time, 0.4));
    place(track, breath, { at: 0.15 * n, gain: 9 / Math.sqrt(frequency), pan: 0.2 * n - 0.4 });
  }
  for (const [n, note] of inOrder([74, 78, 81, 86]).entries()) {
    place(track, bell(note, 0.3), { at: 0.25 + 0.24 * n, gain: 0.08, pan: 0.3 * n - 0.45 });
  }
  const wet = reverb(track, { seconds: 1.6, wet: 0.35 });
  return levelled(wet.map((channel) => fade(channel, 0.02, 0.7)) as Stereo, -24);
}
