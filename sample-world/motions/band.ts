/** Plays a tune as a loop: what still rings at its end sounds on at its start. */
import { createRandom } from "../random.ts";
import {
  bass,
  bell,
  brush,
  electricPiano,
  guitar,
  type Instrument,
  kick,
  type Mode,
  pad,
  piano,
  ring,
} from "../sound/instruments.ts";
import { levelled } from "../sound/loudness.ts";
import { reverb } from "../sound/reverb.ts";
import {
  fade,
  hertz,
  place,
  render,
  rise,
  type Signal,
  type Stereo,
  silence,
  TURN,
} from "../sound/signal.ts";
import type { Sound, Tune } from "./tunes.ts";

/** As dances are heard, a little above the rooms' songs. */
const LUFS = -23;

/** A string with so many overtones, each `1 / n ** dullness` as loud and dying sooner than the last. */
const plucked =
  (overtones: number, dullness: number, sustain: number, release: number): Instrument =>
  (note, seconds) => {
    const modes = Array.from(
      { length: overtones },
      (_, at): Mode => [
        hertz(note) * (at + 1),
        0.5 / (at + 1) ** dullness,
        sustain / (at + 1) ** 0.9,
      ],
    );
    return fade(ring(modes, seconds + release), 0.004, release);
  };

const flute: Instrument = (note, seconds) => {
  const speed = TURN * hertz(note);
  const tone = render(seconds + 0.12, (time) => {
    const angle = speed * time + 0.7 * rise(time, 0.5) * Math.sin(TURN * 5.3 * time);
    return 0.42 * Math.sin(angle) + 0.1 * Math.sin(2 * angle) + 0.05 * Math.sin(3 * angle);
  });
  return fade(tone, 0.05, 0.14);
};

/** Plays each note once and keeps it: a loop repeats few notes many times. */
function remembering(instrument: Instrument): Instrument {
  const played = new Map<string, Signal>();
  return (note, seconds) => {
    const key = `${note} ${seconds}`;
    if (!played.has(key)) played.set(key, instrument(note, seconds));
    return played.get(key)!;
  };
}

const SOUNDS: Record<Sound, Instrument> = {
  piano,
  electricPiano,
  bell,
  guitar,
  flute,
  zither: plucked(10, 1.15, 0.45, 0.35),
  synth: plucked(7, 1.25, 0.8, 0.1),
};
const THIRDS: Record<string, number> = { m: 3, p: 12 };

function drumKit(): Record<keyof Tune["drums"], [sound: Signal, gain: number, pan: number]> {
  const random = createRandom(7);
  const struck = (modes: Mode[], seconds: number) => fade(ring(modes, seconds), 0.002, seconds / 2);
  return {
    kick: [kick(), 0.8, 0],
    clap: [brush(random, { frequency: 1700, attack: 0.003, decay: 0.055 }), 0.9, 0.1],
    hat: [brush(random, { frequency: 8000, attack: 0.002, decay: 0.022 }), 0.24, -0.35],
    drum: [
      struck(
        [
          [92, 0.7, 0.13],
          [147, 0.4, 0.08],
          [231, 0.25, 0.04],
        ],
        0.5,
      ),
      0.45,
      -0.15,
    ],
    block: [
      struck(
        [
          [880, 0.7, 0.025],
          [1370, 0.3, 0.015],
        ],
        0.15,
      ),
      0.25,
      0.45,
    ],
  };
}

/** A rhythm's strokes: where in the bar, from 0 to 1, and how hard. */
const strokes = (rhythm: string) =>
  [...rhythm].flatMap((mark, at) =>
    mark === "." ? [] : { at: at / rhythm.length, force: mark === "x" ? 1 : 0.55 },
  );

/** A line's notes, with places and lengths as shares of the bar. */
function notesOf(line: string) {
  const words = line.trim().split(/\s+/);
  return words.flatMap((word, at) => {
    if (word === "-" || word === ".") return [];
    const held = [...words.slice(at + 1), "."].findIndex((next) => next !== "-");
    return { pitch: Number(word), at: at / words.length, length: (held + 0.9) / words.length };
  });
}

/** The note of this pitch in the octave from `lowest` up. */
const inOctave = (lowest: number, note: number) => lowest + ((note - lowest + 120) % 12);

export function playLoop(tune: Tune, seconds: number): Stereo {
  const chords = tune.chords.split(" ");
  const melody = tune.melody.split("|");
  const barSeconds = seconds / chords.length;
  // Bass and drums stay out of the room, which would blur them.
  const [dry, voiced] = [silence(seconds), silence(seconds)];
  const [lead, backing, low, carpet] = [SOUNDS[tune.lead], SOUNDS[tune.backing], bass, pad].map(
    remembering,
  );
  const kit = drumKit();
  for (const [bar, chord] of chords.entries()) {
    const put = (track: Stereo, sound: Signal, at: number, gain: number, pan = 0) =>
      place(track, sound, { at: (bar + at) * barSeconds, gain, pan, wrap: true });
    const root = tune.key + Number.parseInt(chord, 10);
    for (const [voice, step] of [0, THIRDS[chord.at(-1)!] ?? 4, 7].entries()) {
      const note = inOctave(55, root + step);
      put(voiced, carpet(note, barSeconds * 0.6), 0, 0.1, 0.7 - 0.7 * voice);
      for (const { at, force } of strokes(tune.strum)) {
        put(
          voiced,
          backing(note, barSeconds / 9),
          at + 0.003 * voice,
          0.2 * force,
          0.45 * voice - 0.5,
        );
      }
    }
    for (const { pitch, at, length } of notesOf(tune.bass))
      put(dry, low(inOctave(36, root) + pitch, length * barSeconds * 0.6), at, 0.5);
    for (const { pitch, at, length } of notesOf(melody[bar])) {
      const sound = lead(tune.key + pitch, length * barSeconds);
      put(voiced, sound, at, 0.46, 0.1);
      put(voiced, sound, at + 3 / 16, 0.07, -0.6);
    }
    for (const [name, [sound, gain, pan]] of Object.entries(kit)) {
      for (const { at, force } of strokes(tune.drums[name as keyof typeof kit] ?? ""))
        put(dry, sound, at, gain * force, pan);
    }
  }
  const inRoom = reverb(voiced, { seconds: 1.5, wet: 0.22, loop: true });
  return levelled(
    inRoom.map((channel, side) => channel.map((sample, at) => sample + dry[side][at])) as Stereo,
    LUFS,
  );
}
