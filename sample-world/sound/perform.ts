/** Plays a written song: melody, accompaniment, bass and a quiet carpet of chords, in a room. */
import { between, createRandom, seedOf } from "../random.ts";
import {
  bass,
  bell,
  brush,
  electricPiano,
  guitar,
  type Instrument,
  kick,
  pad,
  piano,
} from "./instruments.ts";
import { levelled } from "./loudness.ts";
import { reverb } from "./reverb.ts";
import { fade, filter, place, type Signal, type Stereo, silence } from "./signal.ts";
import type { Song } from "./songs.ts";

export const MUSIC_LUFS = -16;
const INTRO_BARS = 2;
/** The last chord dies away in these seconds, so that a player's jump to the start is not heard. */
const RING_OUT = 2.5;

const INSTRUMENTS = { piano, electricPiano, bell, guitar };
const CHORDS: Record<string, number[]> = {
  "": [0, 4, 7],
  "7": [0, 4, 7, 10],
  m7: [0, 3, 7, 10],
  maj7: [0, 4, 7, 11],
  add9: [0, 2, 4, 7],
};

/** Splits a name such as "Bb4" or "F#m7" into its semitones above C and what follows. */
function readName(text: string): [pitch: number, rest: string] {
  const [, letter, sign, rest] = /^([A-G])([#b]?)(.*)$/.exec(text)!;
  return ["C D EF G A B".indexOf(letter) + ({ "#": 1, b: -1 }[sign] ?? 0), rest];
}

/** The note of this pitch in the octave from `lowest` up. */
const above = (lowest: number, pitch: number) => lowest + ((pitch - lowest + 120) % 12);

function readChord(text: string) {
  const [pitch, quality] = readName(text);
  const tones = CHORDS[quality].map((step) => above(55, pitch + step)).sort((a, b) => a - b);
  return { root: above(38, pitch), tones };
}

export function readMelody({ melody }: Song) {
  return melody.split("|").map((bar) =>
    bar
      .trim()
      .split(/\s+/)
      .map((word) => {
        const [name, beats = "1"] = word.split(":");
        const [pitch, octave] = name === "-" ? [] : readName(name);
        const note = pitch === undefined ? undefined : pitch + 12 * (Number(octave) + 1);
        return { note, beats: Number(beats) };
      }),
  );
}

/** Puts sounds on a track by beats, as hands would: never quite on time, never twice alike. */
function createPlayer(song: Song, bars: number) {
  const random = createRandom(seedOf(song.key));
  const beat = 60 / song.bpm;
  const track = silence(bars * song.beats * beat + RING_OUT);
  const hit = (sound: Signal, at: number, gain: number, pan = 0) =>
    place(track, sound, {
      at: 0.1 + at * beat + between(random, -0.008, 0.008),
      gain: gain * between(random, 0.85, 1.05),
      pan,
    });
  const play = (
    instrument: Instrument,
    note: number,
    [at, beats]: number[],
    gain: number,
    pan = 0,
  ) => hit(instrument(note, beats * beat), at, gain, pan);
  return { track, random, hit, play };
}

type Player = ReturnType<typeof createPlayer>;
type Chord = ReturnType<typeof readChord>;

function breakChord({ play }: Player, song: Song, { root, tones }: Chord, start: number) {
  const instrument = song.backing === "guitar" ? guitar : piano;
  const notes = [root + 12, ...tones];
  const order = song.beats === 3 ? [0, 1, 2, -1, 2, 1] : [0, 1, 2, -1, 1, 2, -1, 2];
  order.forEach((index, eighth) => {
    const length = Math.min(2, song.beats - eighth / 2);
    const gain = eighth % 2 ? 0.24 : 0.31;
    play(instrument, notes.at(index)!, [start + eighth / 2, length], gain, -0.45 + 0.08 * eighth);
  });
}

function lounge({ play, hit, random }: Player, { root, tones }: Chord, start: number) {
  tones.forEach((note, n) => {
    play(electricPiano, note, [start + 0.03 * n, 2.2], 0.17, 0.25 * n - 0.45);
    play(electricPiano, note, [start + 2.5 + 0.02 * n, 1.3], 0.11, 0.25 * n - 0.45);
  });
  play(bass, root + 7, [start + 3, 0.8], 0.22);
  for (const at of [0, 2.5]) hit(kick(), start + at, 0.2);
  for (const at of [1, 3]) hit(brush(random, { attack: 0.02, decay: 0.09 }), start + at, 0.11, 0.2);
  for (let eighth = 0; eighth < 8; eighth++)
    hit(brush(random, { frequency: 7000, decay: 0.025 }), start + eighth / 2, 0.04, -0.3);
}

export function perform(song: Song): Stereo {
  const written = song.chords.split(" ").map(readChord);
  const chords = [...written.slice(0, INTRO_BARS), ...written];
  const player = createPlayer(song, chords.length);
  chords.forEach((chord, bar) => {
    const start = bar * song.beats;
    const whole = [start, song.beats];
    player.play(bass, chord.root, whole, 0.3);
    // The second half of the song is the fuller one.
    const carpet = bar >= INTRO_BARS + 8 ? 0.13 : 0.07;
    for (const [n, note] of chord.tones.entries())
      player.play(pad, note, whole, carpet, n % 2 ? 0.7 : -0.7);
    if (bar === chords.length - 1)
      for (const [n, note] of chord.tones.entries())
        player.play(piano, note, [start + n / 6, song.beats], 0.25);
    else if (song.backing === "lounge") lounge(player, chord, start);
    else breakChord(player, song, chord, start);
  });
  let at = INTRO_BARS * song.beats;
  for (const { note, beats } of readMelody(song).flat()) {
    if (note)
      player.play(
        INSTRUMENTS[song.lead],
        note,
        [at, beats],
        song.lead === "bell" ? 0.42 : 0.62,
        0.15,
      );
    at += beats;
  }
  const inRoom = reverb(player.track, { seconds: song.period === "night" ? 3.2 : 2.3, wet: 0.26 });
  const finished = inRoom.map((channel) => fade(filter(channel, "high", 45), 0.15, RING_OUT));
  return levelled(finished as Stereo, MUSIC_LUFS);
}
