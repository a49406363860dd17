export type LeadInstrument = "pluck" | "chip" | "bell" | "keys" | "reed" | "brass";

/** `position` counts the sixteenths of a phrase of two bars. */
export type ScoreNote = readonly [position: number, semitones: number, beats: number];

/** A dance's synthesised music. A slot is one of the sixteen steps of a bar. */
export interface DanceArrangement {
  /** In one loop; whole bars of four. */
  beats: number;
  /** Beats by which the score's first step follows the dance's first beat. */
  offset: number;
  /** MIDI note of the key. */
  root: number;
  /** Beats by which odd slots come late. */
  swing: number;
  lead: LeadInstrument;
  /** Semitones by which each bar in turn is shifted. */
  harmony: readonly number[];
  kick: readonly number[];
  backbeat: readonly number[];
  backbeatVoice: "clap" | "snare";
  hats: readonly number[];
  chord: "offbeat" | "pad" | "none";
  melody: readonly ScoreNote[];
  /** An octave below the root. */
  bass: readonly ScoreNote[];
}

/** Reads notes written as `position:semitones:beats`. */
const notes = (...bars: string[]): ScoreNote[] =>
  bars
    .flatMap((bar) => bar.split(" "))
    .map((note) => {
      const [position, semitones, beats] = note.split(":").map(Number);
      return [position, semitones, beats];
    });

export const danceArrangements: Readonly<Record<string, DanceArrangement>> = {
  "chicken-banana": {
    beats: 12,
    offset: 0.5625,
    root: 62,
    swing: 0,
    lead: "pluck",
    harmony: [0, 5, 7],
    kick: [0, 6, 8, 14],
    backbeat: [4, 12],
    backbeatVoice: "clap",
    hats: [0, 2, 4, 6, 8, 10, 12, 14],
    chord: "offbeat",
    melody: notes(
      "0:12:0.4 2:16:0.4 4:19:0.4 6:16:0.3 8:21:0.4 10:19:0.7",
      "16:19:0.4 18:16:0.4 20:14:0.4 22:16:0.3 24:12:0.8 30:14:0.3",
    ),
    bass: notes(
      "0:0:0.6 4:7:0.4 6:0:0.3 8:0:0.6 12:7:0.4 14:4:0.3",
      "16:0:0.6 20:7:0.4 24:0:0.6 28:7:0.4",
    ),
  },
  toothless: {
    beats: 24,
    offset: 0.4583,
    root: 57,
    swing: 0.07,
    lead: "chip",
    harmony: [0, 0, 3, 7, 5, 7],
    kick: [0, 3, 8, 10],
    backbeat: [4, 12],
    backbeatVoice: "snare",
    hats: [0, 2, 4, 6, 8, 10, 12, 14],
    chord: "none",
    melody: notes(
      "0:19:0.4 3:17:0.2 4:19:0.4 8:24:0.6 12:19:0.3 14:17:0.3",
      "16:14:0.4 19:12:0.2 20:14:0.4 24:19:0.4 26:12:0.8",
    ),
    bass: notes(
      "0:0:0.5 3:0:0.2 6:12:0.2 8:7:0.4 10:0:0.4 14:-2:0.3",
      "16:0:0.5 19:0:0.2 22:12:0.2 24:7:0.4 26:5:0.4 30:7:0.3",
    ),
  },
  mamushi: {
    beats: 20,
    offset: 0.8958,
    root: 50,
    swing: 0.035,
    lead: "bell",
    harmony: [0, 0, -2, 0, 3],
    kick: [0, 7, 10],
    backbeat: [8],
    backbeatVoice: "snare",
    hats: [0, 2, 4, 6, 7, 8, 10, 12, 14, 15],
    chord: "none",
    melody: notes(
      "0:24:0.7 3:19:0.6 6:22:0.5 10:19:0.4 12:17:0.8",
      "16:24:0.7 19:19:0.6 22:17:0.5 26:14:0.4 28:12:0.85",
    ),
    bass: notes("0:0:1.3 7:0:0.6 10:7:0.9 16:0:1.3 23:0:0.6 26:-2:0.6 29:7:0.4"),
  },
  sugar: {
    beats: 28,
    offset: 0.7083,
    root: 60,
    swing: 0.045,
    lead: "keys",
    harmony: [0, 5, 9, 7, 0, 5, 7],
    kick: [0, 6, 9],
    backbeat: [4, 12],
    backbeatVoice: "clap",
    hats: [2, 6, 10, 14],
    chord: "offbeat",
    melody: notes(
      "2:19:0.4 4:19:0.2 6:17:0.4 9:14:0.4 12:12:0.8",
      "18:12:0.4 20:14:0.2 22:19:0.4 25:24:0.5 28:19:0.8",
    ),
    bass: notes(
      "0:0:0.8 6:0:0.4 9:7:0.4 12:12:0.3 14:7:0.3",
      "16:0:0.8 22:0:0.4 25:5:0.4 28:7:0.5 30:-2:0.3",
    ),
  },
  "khong-sao-ca": {
    beats: 16,
    offset: 0.6042,
    root: 65,
    swing: 0,
    lead: "reed",
    harmony: [0, 7, 9, 5],
    kick: [0, 8, 11],
    backbeat: [4, 12],
    backbeatVoice: "clap",
    hats: [0, 3, 6, 8, 11, 14],
    chord: "offbeat",
    melody: notes(
      "0:16:0.7 3:14:0.6 6:12:0.4 8:14:0.6 11:16:0.85",
      "16:19:0.7 19:16:0.6 22:14:0.4 24:12:0.6 27:9:0.4 30:12:0.4",
    ),
    bass: notes("0:0:1 6:7:0.4 8:0:0.6 11:7:0.8 16:0:1 22:7:0.4 24:0:0.6 27:4:0.4 30:7:0.3"),
  },
  "im-legit": {
    beats: 16,
    offset: 0.0625,
    root: 55,
    swing: 0.02,
    lead: "brass",
    harmony: [0, 0, -2, 3],
    kick: [0, 3, 7, 8, 14],
    backbeat: [4, 12],
    backbeatVoice: "snare",
    hats: [0, 2, 4, 6, 8, 10, 12, 14],
    chord: "none",
    melody: notes(
      "0:12:0.3 3:12:0.3 6:15:0.4 8:19:0.7 14:17:0.3",
      "16:15:0.3 19:15:0.3 22:17:0.4 24:12:0.8",
    ),
    bass: notes(
      "0:0:0.6 3:0:0.6 7:7:0.2 8:0:0.8 14:-2:0.4",
      "16:0:0.6 19:0:0.6 23:3:0.2 24:5:0.5 27:7:0.4 30:10:0.3",
    ),
  },
  penguins: {
    beats: 28,
    offset: 0.625,
    root: 58,
    swing: 0.09,
    lead: "pluck",
    harmony: [0, 5, 0, 7, 0, 5, 7],
    kick: [0, 8],
    backbeat: [4, 12],
    backbeatVoice: "snare",
    hats: [2, 6, 10, 14],
    chord: "offbeat",
    melody: notes(
      "0:19:0.3 3:21:0.2 4:19:0.3 8:16:0.4 12:12:0.4 15:14:0.2",
      "16:16:0.3 19:19:0.2 20:24:0.4 24:21:0.3 27:19:0.2 28:16:0.6",
    ),
    bass: notes("0:0:0.5 4:7:0.4 8:0:0.5 12:7:0.4 16:0:0.5 20:7:0.4 24:4:0.4 28:7:0.4"),
  },
  jellyfish: {
    beats: 48,
    offset: 0.2292,
    root: 64,
    swing: 0,
    lead: "bell",
    harmony: [0, 7, 9, 5, 0, 7, 2, 5, 0, 9, 5, 7],
    kick: [0, 8, 14],
    backbeat: [4, 12],
    backbeatVoice: "clap",
    hats: [0, 2, 5, 6, 8, 10, 13, 14],
    chord: "pad",
    melody: notes(
      "0:12:0.8 3:16:0.7 6:19:0.85 10:24:0.8 14:19:0.5",
      "16:21:0.8 19:19:0.7 22:16:0.85 26:14:0.7 29:12:0.7",
    ),
    bass: notes("0:0:1.3 8:7:1 14:12:0.4 16:0:1.3 24:7:0.8 30:2:0.4"),
  },
  "gang-gang": {
    beats: 24,
    offset: 0.4792,
    root: 48,
    swing: 0.08,
    lead: "brass",
    harmony: [0, 0, 5, 0, -2, 0],
    kick: [0, 5, 11, 14],
    backbeat: [8],
    backbeatVoice: "clap",
    hats: [0, 3, 6, 8, 10, 12, 15],
    chord: "none",
    melody: notes(
      "0:19:0.3 3:19:0.3 5:22:0.6 11:19:0.3 14:17:0.4",
      "16:15:0.6 21:12:0.3 24:15:0.3 27:12:0.8",
    ),
    bass: notes("0:12:1.1 5:12:0.9 11:7:0.6 14:10:0.4 16:12:1.1 21:12:0.9 27:3:0.5 30:7:0.4"),
  },
  freestyle: {
    beats: 24,
    offset: 0.375,
    root: 54,
    swing: 0.06,
    lead: "keys",
    harmony: [0, 3, 5, 0, -2, 7],
    kick: [0, 6, 10, 15],
    backbeat: [4, 12],
    backbeatVoice: "snare",
    hats: [0, 2, 3, 6, 8, 10, 11, 14],
    chord: "pad",
    melody: notes(
      "0:19:0.5 3:22:0.4 6:24:0.7 11:22:0.2 12:19:0.6",
      "16:15:0.5 19:17:0.4 22:19:0.7 26:15:0.3 28:12:0.8",
    ),
    bass: notes(
      "0:0:0.9 6:7:0.5 10:10:0.4 12:12:0.3 15:7:0.2",
      "16:0:0.9 22:3:0.5 26:5:0.5 30:7:0.3",
    ),
  },
  "sugar-v2": {
    beats: 24,
    offset: 0.5,
    root: 59,
    swing: 0.03,
    lead: "reed",
    harmony: [0, 4, 7, 9, 5, 7],
    kick: [0, 4, 8, 12],
    backbeat: [4, 12],
    backbeatVoice: "clap",
    hats: [2, 6, 10, 14],
    chord: "offbeat",
    melody: notes(
      "0:12:0.4 2:14:0.4 4:16:0.8 10:19:0.4 12:16:0.7",
      "16:19:0.4 18:21:0.4 20:19:0.8 26:14:0.4 28:12:0.8",
    ),
    bass: notes(
      "0:0:0.3 2:12:0.3 4:0:0.3 6:12:0.3 8:0:0.3 10:12:0.3 12:7:0.3 14:12:0.3",
      "16:0:0.3 18:12:0.3 20:0:0.3 22:12:0.3 24:0:0.3 26:12:0.3 28:7:0.3 30:4:0.3",
    ),
  },
  gangnam: {
    beats: 64,
    offset: 0.7292,
    root: 59,
    swing: 0,
    lead: "chip",
    harmony: [0, 0, 5, 7, 0, 0, 5, 7, 9, 5, 0, 7, 0, 5, 7, 0],
    kick: [0, 4, 8, 12],
    backbeat: [4, 12],
    backbeatVoice: "clap",
    hats: [2, 6, 10, 14],
    chord: "offbeat",
    melody: notes(
      "0:12:0.3 2:19:0.3 5:16:0.3 8:21:0.4 10:19:0.6 14:16:0.3",
      "16:14:0.3 18:16:0.3 21:19:0.5 24:16:0.3 26:14:0.3 28:12:0.7",
    ),
    bass: notes(
      "2:0:0.35 6:0:0.35 10:0:0.35 13:7:0.2 14:12:0.3",
      "18:0:0.35 22:0:0.35 26:0:0.35 29:7:0.2 30:4:0.3",
    ),
  },
};

/** By clip id or catalogue id. */
export function danceArrangement(id: string): DanceArrangement | undefined {
  const clip = id.replace(/^motion:/, "");
  return Object.hasOwn(danceArrangements, clip) ? danceArrangements[clip] : undefined;
}
