import { expect, test } from "vitest";
import { BED_LOOP } from "../../src/mobile-opening/ambience/sound/sound-assets.ts";
import { createRandom } from "../random.ts";
import { beds } from "./beds.ts";
import { mp3 } from "./encode.ts";
import { loudness, peak } from "./loudness.ts";
import { MUSIC_LUFS, perform, readMelody } from "./perform.ts";
import { frames, render, TURN } from "./signal.ts";
import { songs } from "./songs.ts";

test("the loudness of a full-scale tone of 997 Hz in one channel is the standard's", () => {
  expect(loudness([render(2, (time) => Math.sin(TURN * 997 * time))])).toBeCloseTo(-3.01, 0);
});

test.each(songs)("every bar of $key is full and has its chord", (song) => {
  const bars = readMelody(song).map((bar) => bar.reduce((sum, { beats }) => sum + beats, 0));
  expect(bars).toEqual(song.chords.split(" ").map(() => song.beats));
});

test("a song reaches the common loudness without clipping, and begins and ends in silence", () => {
  const track = perform({ ...songs[0], bpm: 200, chords: "F C", melody: "F5:4 | C5:4" });
  expect(loudness(track)).toBeCloseTo(MUSIC_LUFS, 0);
  expect(peak(track)).toBeLessThan(0.9);
  const ends = track.flatMap((side) => [side.slice(0, frames(0.03)), side.slice(-frames(0.03))]);
  expect(peak(ends)).toBeLessThan(0.001);
});

test("a bed's loop closes without a jump", () => {
  const bed = beds.night(createRandom(1));
  const steps = bed.map((sample, at) => sample - (bed[at - 1] ?? sample));
  const [start, end] = [frames(BED_LOOP.start), frames(BED_LOOP.end)];
  expect(bed.slice(end, end + 2000)).toEqual(bed.slice(start, start + 2000));
  expect(Math.abs(steps[end])).toBeLessThan(peak([steps.slice(start + 1, end)]));
});

test.each([1, 2])("an MP3 of %i channels keeps 44.1 kHz, whatever rate is asked for", (count) => {
  const [, version, rates] = mp3(Array(count).fill(render(0.1, Math.sin)), 32);
  expect([version & 0x18, rates & 0x0c]).toEqual([0x18, 0]);
});
