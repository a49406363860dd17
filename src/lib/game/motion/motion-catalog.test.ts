import { expect, test } from "vitest";
import { actionKind, danceClips } from "../action-kinds.ts";
import { danceStageFrame, motionCatalog, motionDefinition } from "./motion-catalog.ts";

const entry = (clip: string) => motionDefinition(`motion:${clip}`)!;

test("entries are found by id or alias, and are of the kind that their id tells", () => {
  expect(motionDefinition("horse")).toMatchObject({ clip: "gangnam", beats: 64, loop: true });
  expect(motionDefinition("stretch")).toBeUndefined();
  expect(entry("laugh")).toMatchObject({
    beats: 0,
    loop: false,
    bgm: { variant: 14 },
    camera: entry("chicken-banana").camera,
  });
  expect(entry("rocketbox-f-idle-roll-head-02")).toMatchObject({ beats: 8, bgm: { variant: 20 } });
  for (const { id, kind } of motionCatalog) expect(kind, id).toBe(actionKind(id));
  const dances = motionCatalog.filter(({ kind }) => kind === "dance").map(({ clip }) => clip);
  expect(dances.sort()).toEqual([...danceClips].sort());
});

test("a studio stage passes through its cues and is back after a cycle", () => {
  const at = (elapsed: number) => danceStageFrame(elapsed, 10, entry("studio-pjsk"));
  expect(at(2)).toMatchObject({
    angle: -0.12,
    radius: 3.9,
    elevation: 0.08,
    light: 0.76,
    bpm: 192,
  });
  expect(at(0.5).radius).toBeCloseTo(3.6 + 0.3 * 0.15625);
  expect(at(12)).toEqual({ ...at(2), beat: 38.4 });
});

test("a scored stage swings with the phrase, and steps back for a partner", () => {
  const frame = danceStageFrame(8, 12, entry("chicken-banana"), true);
  expect(frame).toMatchObject({ beat: 8, angle: 0.22, light: 0.84 });
  expect(frame.radius).toBeCloseTo(3.5 + 0.8 + 0.12 * Math.SQRT1_2);
  expect(danceStageFrame(1, 0, entry("sugar")).beat).toBe(2800);
});

test.each(["studio-shuffle", "jellyfish"])(
  "with reduced motion the stage of %s stands still",
  (clip) => {
    const { beats, camera } = entry(clip);
    expect(danceStageFrame(5, 10, entry(clip), false, true)).toMatchObject({
      beat: beats / 2,
      angle: 0,
      light: 0.72,
      radius: camera.distance,
      elevation: camera.height,
    });
  },
);
