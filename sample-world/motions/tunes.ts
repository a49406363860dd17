/** The studio dances' music as it is written down. The catalogue gives tempo and length. */

export type Sound = "piano" | "electricPiano" | "bell" | "guitar" | "zither" | "flute" | "synth";

/**
 * Pitches are semitones above `key`. A rhythm is one bar of sixteenths: "x" strikes, "o" strikes
 * softly. Lines of notes are spread evenly over each bar: "-" holds a note and "." rests.
 */
export interface Tune {
  /** A MIDI note. */
  key: number;
  /** The root of each bar, with "m" for a minor chord and "p" for one without a third. */
  chords: string;
  /** Bars between "|". */
  melody: string;
  lead: Sound;
  backing: Sound;
  strum: string;
  /** One bar, counted from the chord's root. */
  bass: string;
  drums: Partial<Record<"kick" | "clap" | "hat" | "drum" | "block", string>>;
}

export const tunes: Record<string, Tune> = {
  "studio-pjsk": {
    key: 62,
    chords: "0 7 9m 5 2m 4m 5 7",
    lead: "synth",
    backing: "piano",
    melody: `16 - 14 16 19 - 16 12 | 14 - 11 14 - 19 - . | 21 - 19 16 - 12 14 16 | 17 - 16 12 - - . . |
      14 - 17 21 - 19 17 - | 16 - 19 23 - 21 19 - | 21 - 24 21 - 17 19 21 | 19 - - 23 - 14 - .`,
    strum: "x..x..x...x.x...",
    bass: "0 12 0 12 0 12 7 12",
    drums: { kick: "x...x...x...x...", clap: "....x.......x...", hat: "..x...x...x..ox." },
  },
  "studio-gokuraku": {
    key: 57,
    chords: "0m 8 5m 7p 0m 8 10 7p",
    lead: "zither",
    backing: "zither",
    melody: `19 19 24 - 22 19 17 19 | 15 - 12 15 20 - 19 - | 17 17 20 - 24 20 19 17 | 19 - 14 - 19 . 14 15 |
      12 15 19 24 - 26 27 26 | 24 - 20 24 - 20 19 15 | 17 - 22 - 26 22 19 17 | 19 - - 14 19 - - .`,
    strum: "x.....x.....x...",
    bass: "0 - . 0 7 - 0 .",
    drums: {
      kick: "x.......x.......",
      drum: "x..o..x...o.x.o.",
      block: "....x.......x..o",
      hat: "..o...o...o...o.",
    },
  },
  "studio-kungfu": {
    key: 62,
    chords: "0m 0m 3 5p 0m 10 7p 0p",
    lead: "flute",
    backing: "zither",
    melody: `12 - - 15 17 - 19 - | 17 15 12 - - - 7 10 | 15 - - 17 19 - 22 - | 19 - 17 - - - . . |
      24 - 22 19 - 17 19 - | 22 - 17 - 14 - 10 - | 7 10 12 14 19 - 14 - | 12 - - - - - . .`,
    strum: "x...o.x...x.o...",
    bass: "0 - - 0 . 7 0 -",
    drums: {
      kick: "x.....x.x.......",
      drum: "x...x.oox...x.x.",
      clap: "............x...",
      block: "..o...o...x...oo",
    },
  },
  "studio-shuffle": {
    key: 60,
    chords: "0m 8 3 10 5m 7m",
    lead: "electricPiano",
    backing: "synth",
    melody: `19 . 19 22 - 19 15 . | 20 - 19 15 - 12 - . | 19 . 19 22 - 24 22 19 | 17 - - 14 - 10 - . |
      17 . 20 24 - 20 17 15 | 14 - 19 - 22 19 17 14`,
    strum: "..x..x....x..x..",
    bass: ". 0 . 0 . 0 12 7",
    drums: { kick: "x...x...x...x...", clap: "....x.......x..o", hat: "o.xoo.xoo.xoo.xo" },
  },
  "studio-beat-it": {
    key: 57,
    chords: "0p 0p 3p 5p 0p 0p 8p 7p 5p 3p 8p 7p",
    lead: "synth",
    backing: "guitar",
    melody: `. 12 12 15 - 17 19 - | 17 15 - 12 - - . . | . 15 15 19 - 22 19 - | 17 - - 19 17 - . . |
      . 12 12 15 - 17 19 - | 22 19 - 24 - - . . | 24 - 20 - 19 - 15 - | 19 - - 14 - - . . |
      17 - 20 24 - - 22 20 | 19 - 22 27 - - 26 22 | 24 - - 20 - 24 27 - | 26 - - - 19 - . .`,
    strum: "x.o.o.x.o.o.x.o.",
    bass: "0 0 0 0 0 0 7 12",
    drums: {
      kick: "x.....x.x.o.....",
      clap: "....x.......x...",
      hat: "x.o.x.o.x.o.x.o.",
      drum: "....o.......o...",
    },
  },
  "studio-magic-melody": {
    key: 65,
    chords: "0 4m 5 7 9m 4m 5 7 2m 7 4m 9m 5 7",
    lead: "bell",
    backing: "piano",
    melody: `7 12 16 19 - - 16 - | 19 - 16 11 - - . . | 9 12 17 21 - - 17 - | 19 - 17 14 - - . . |
      16 - 21 - 19 16 12 - | 11 - 16 - 19 - - . | 21 19 17 - 12 - 17 - | 14 - - - 7 9 11 12 |
      14 - 17 - 21 - 17 - | 23 - 19 - 14 - - . | 16 - 19 - 23 - 19 - | 24 - 21 - 16 - - . |
      17 - 21 24 - 21 17 - | 19 - 14 - 11 - - .`,
    strum: "x...o.x.o...x...",
    bass: "0 - - 7 12 - 7 -",
    drums: { kick: "x.......x.o.....", clap: "....o.......o...", hat: "o.o.o.ooo.o.o.oo" },
  },
};
