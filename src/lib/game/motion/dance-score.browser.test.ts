import { expect, test } from "vitest";
import { danceArrangements } from "./dance-arrangements.ts";
import { DanceScore, danceScoreEvents } from "./dance-score.ts";
import { offlineAudio } from "./offline-audio.fixture.ts";

const notesAt = (id: string, step: number, variant?: number) =>
  danceScoreEvents(id, step, variant).map(({ instrument, midi }) => `${instrument} ${midi}`);

test("a step's notes follow the bar's harmony, and the last bar ends lower and with toms", () => {
  expect(notesAt("motion:chicken-banana", 10)).toEqual([
    "hat 0",
    "pluck 81",
    "keys 62",
    "keys 66",
    "keys 69",
  ]);
  expect(notesAt("chicken-banana", 42)).toEqual([
    "hat 0",
    "pluck 76",
    "keys 69",
    "keys 73",
    "keys 76",
  ]);
  expect(notesAt("chicken-banana", 14)).toEqual(["kick 0", "hat 0", "bass 54"]);
  expect(notesAt("chicken-banana", -2)).toEqual(["kick 0", "hat 0", "tom 47", "bass 61"]);
  expect(notesAt("constructor", 3, 16)).toEqual(notesAt("toothless", 3));
});

test("only odd steps swing, and one dance is played more softly", () => {
  expect([3, 8].map((step) => danceScoreEvents("toothless", step)[0].delayBeats)).toEqual([
    0.07, 0,
  ]);
  expect(["motion:freestyle", "sugar"].map((id) => danceScoreEvents(id, 0)[0].gain)).toEqual([
    0.38 * 1.15,
    0.38 * 1.4,
  ]);
});

test("every written note lies within its phrase and range", () => {
  for (const [id, { melody, bass }] of Object.entries(danceArrangements)) {
    const fits = (
      [position, pitch, beats]: readonly number[],
      low: number,
      high: number,
      longest: number,
    ) => position <= 30 && pitch >= low && pitch <= high && beats >= 0.2 && beats <= longest;
    expect(
      melody.filter((note) => !fits(note, 9, 25, 0.85)),
      id,
    ).toEqual([]);
    expect(
      bass.filter((note) => !fits(note, -2, 12, 1.3)),
      id,
    ).toEqual([]);
  }
});

/** At 120 beats a minute, a step lasts 125 ms. */
const atStep = (step: number) => ({ id: "motion:sugar-v2", beat: 0.5 + step / 4, bpm: 120 });

test("a note is scheduled once, at most 90 ms ahead, and sounds on its step", async () => {
  const { ports, oscillators, render } = offlineAudio();
  const score = new DanceScore(...ports);
  score.update(atStep(-0.8), true);
  expect(oscillators).not.toHaveBeenCalled();
  score.update(atStep(-0.4), true);
  score.update(atStep(-0.4), true);
  // The kick, and two voices each of melody and bass.
  expect(oscillators).toHaveBeenCalledTimes(5);
  expect((await render()).findIndex((sample) => sample !== 0) / 24_000).toBeCloseTo(0.05, 3);
});

test("missed steps are skipped, and a dance that goes back is played again", () => {
  const { ports, oscillators } = offlineAudio();
  const score = new DanceScore(...ports);
  const counts = [0, 31.2, 0].map((step) => {
    oscillators.mockClear();
    score.update(atStep(step), true);
    return oscillators.mock.calls.length;
  });
  expect(counts).toEqual([5, 0, 5]);
});

test.each([
  ["isn't allowed", atStep(0), false, "running"],
  ["has no tempo", { ...atStep(0), bpm: 0 }, true, "running"],
  ["finds the audio suspended", atStep(0), true, "suspended"],
])("an update that %s takes back what was scheduled", async (_, frame, allowed, state) => {
  const { ports, clock, render } = offlineAudio();
  const score = new DanceScore(...ports);
  score.update(atStep(-0.4), true);
  clock.state = state;
  score.update(frame, allowed);
  expect((await render()).some((sample) => sample !== 0)).toBe(false);
});
