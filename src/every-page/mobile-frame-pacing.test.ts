import { expect, test } from "vitest";
import { createFramePacer } from "./mobile-frame-pacing.ts";

test("draws what is due, carries the display's jitter on and never catches up after a stall", () => {
  const pacer = createFramePacer();
  expect([0, 10, 16.2, 32.6, 100, 116.1, 116.3].map((now) => pacer.accept(now))).toEqual([
    true,
    false,
    true,
    false,
    true,
    false,
    true,
  ]);
  expect(pacer.accept(117, 30)).toBe(true);
  expect(pacer.accept(134, 30)).toBe(false);
  expect(pacer.accept(Number.NaN)).toBe(false);
});

/** How many of the display's frames pass from one drawn frame to the next, and how many are drawn in 10 s. */
function watch(hertz: number, fps: number, clock: (now: number) => number) {
  const pacer = createFramePacer();
  const frames = Array.from({ length: hertz * 10 }, (_, index) => index);
  const drawn = frames.filter((index) => pacer.accept(clock((index * 1000) / hertz), fps));
  const strides = new Set(drawn.slice(1).map((index, before) => index - drawn[before]!));
  return { strides: [...strides].sort(), count: drawn.length };
}

test.each([
  [30, 60, [1]],
  [60, 60, [1]],
  [90, 60, [1, 2]],
  [120, 60, [2]],
  [30, 30, [1]],
  [60, 30, [2]],
  [90, 30, [3]],
  [120, 30, [4]],
])(
  "a display of %i Hz draws %i a second evenly, also by a clock of whole milliseconds",
  (hertz, fps, strides) => {
    const even = { strides, count: 10 * Math.min(hertz, fps) };
    expect(watch(hertz, fps, (now) => now)).toEqual(even);
    for (const phase of [0, 0.3, 0.6, 0.9])
      expect(watch(hertz, fps, (now) => Math.floor(now + phase))).toEqual(even);
  },
);
