import {
  type DanceArrangement,
  danceArrangement,
  danceArrangements,
  type LeadInstrument,
} from "./dance-arrangements.ts";

export type Instrument =
  LeadInstrument | "kick" | "snare" | "clap" | "hat" | "shaker" | "tom" | "bass";

export interface ScoreEvent {
  instrument: Instrument;
  /** 0 for a drum without pitch. */
  midi: number;
  beats: number;
  gain: number;
  /** After the step's own time. */
  delayBeats: number;
}

type Sound = [instrument: Instrument, midi: number, beats: number, gain: number];

/** Where a step lies in its arrangement. */
interface Place {
  slot: number;
  /** In the phrase of two bars. */
  position: number;
  isLastBar: boolean;
  /** MIDI note of the bar's harmony. */
  tonic: number;
}

/** For dances without an arrangement of their own. */
const BORROWED = ["chicken-banana", "toothless", "mamushi"];

function drums(
  { kick, backbeat, backbeatVoice, hats, lead }: DanceArrangement,
  { slot, isLastBar }: Place,
): Sound[] {
  const sounds: Sound[] = [];
  if (kick.includes(slot)) sounds.push(["kick", 0, 0.4, 0.38]);
  if (backbeat.includes(slot)) sounds.push([backbeatVoice, 0, 0.25, 0.1]);
  if (hats.includes(slot))
    sounds.push([lead === "reed" ? "shaker" : "hat", 0, 0.12, slot % 4 === 2 ? 0.026 : 0.017]);
  if (isLastBar && (slot === 12 || slot === 14)) sounds.push(["tom", 45 + slot - 12, 0.2, 0.055]);
  return sounds;
}

function lines(
  { melody, bass, lead }: DanceArrangement,
  { slot, position, isLastBar, tonic }: Place,
): Sound[] {
  const line = (notes: typeof melody, instrument: Instrument, base: number, gain: number) =>
    notes
      .filter(([at]) => at === position)
      .map(([, semitones, beats]): Sound => [instrument, base + semitones, beats, gain]);
  const isEnding = isLastBar && slot >= 8;
  return [
    ...line(melody, lead, isEnding ? tonic - 12 : tonic, 0.072),
    ...line(bass, "bass", tonic - 12, 0.12),
  ];
}

function chords({ chord, lead }: DanceArrangement, { slot, tonic }: Place): Sound[] {
  const isDue = chord === "pad" ? slot === 0 : chord === "offbeat" && slot % 8 === 2;
  const third = lead === "keys" || lead === "brass" ? 3 : 4;
  return isDue
    ? [0, third, 7].map((semitones) => [
        "keys",
        tonic + semitones,
        chord === "pad" ? 3.5 : 0.3,
        0.014,
      ])
    : [];
}

/** What sounds on one sixteenth note. Steps before 0 count back from the loop's end. */
export function danceScoreEvents(id: string, absoluteStep: number, variant = 0): ScoreEvent[] {
  const arrangement = danceArrangement(id) ?? danceArrangements[BORROWED[Math.abs(variant) % 3]];
  const { beats: loopBeats, root, harmony, swing } = arrangement;
  const steps = loopBeats * 4;
  const step = ((absoluteStep % steps) + steps) % steps;
  const bar = Math.floor(step / 16);
  const place = {
    slot: step % 16,
    position: step % 32,
    isLastBar: bar === loopBeats / 4 - 1,
    tonic: root + harmony[bar % harmony.length],
  };
  const level = arrangement === danceArrangements.freestyle ? 1.15 : 1.4;
  const delayBeats = step % 2 ? swing : 0;
  return [drums, lines, chords]
    .flatMap((section) => section(arrangement, place))
    .map(([instrument, midi, beats, gain]) => ({
      instrument,
      midi,
      beats,
      gain: gain * level,
      delayBeats,
    }));
}
