import { expect, test } from "vitest";
import { createFramePacer } from "./mobile-frame-pacing.ts";

test("draws what is due, carries the display's jitter on and never catches up after a stall", () => {
  const pacer = createFramePacer();
  expect([0, 10, 16.2, 100, 116, 116.3].map((now) => pacer.accept(now))).toEqual([
    true,
    false,
    true,
    true,
    false,
    true,
  ]);
  expect(pacer.accept(117, 30)).toBe(true);
  expect(pacer.accept(134, 30)).toBe(false);
  expect(pacer.accept(Number.NaN)).toBe(false);
});

test("a display of 90 Hz gets 60 frames a second", () => {
  const pacer = createFramePacer();
  const frames = Array.from({ length: 900 }, (_, index) => (index * 1000) / 90);
  expect(frames.filter((now) => pacer.accept(now)).length).toBeCloseTo(600, -1);
});
