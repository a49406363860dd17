import { expect, test } from "vitest";
import { createDoubleTap } from "./double-tap.ts";

interface Tap {
  at: number;
  x?: number;
  hold?: number;
  drift?: number;
}

/** Whether the last of these taps completes a double tap. */
function ends(...taps: Tap[]): boolean {
  const recognizer = createDoubleTap();
  return taps
    .map(({ at, x = 0, hold = 50, drift = 0 }, id) => {
      recognizer.down({ id, x, y: 0, time: at });
      recognizer.move({ id, x: x + drift, y: 0, time: at });
      return recognizer.up({ id, x, y: 0, time: at + hold });
    })
    .pop()!;
}

test.each<[string, boolean, Tap[]]>([
  ["two quick taps", true, [{ at: 0 }, { at: 200 }]],
  ["taps too far apart in time", false, [{ at: 0 }, { at: 321 }]],
  ["taps too far apart in space", false, [{ at: 0 }, { at: 200, x: 33 }]],
  ["a press in place of a tap", false, [{ at: 0 }, { at: 100, hold: 261 }]],
  ["a tap that wandered and came back", false, [{ at: 0 }, { at: 200, drift: 13 }]],
  ["a third tap, which starts a new pair", false, [{ at: 0 }, { at: 150 }, { at: 300 }]],
  ["a fourth", true, [{ at: 0 }, { at: 150 }, { at: 300 }, { at: 450 }]],
])("%s", (_, expected, taps) => {
  expect(ends(...taps)).toBe(expected);
});

test("a second finger ends the chance", () => {
  const recognizer = createDoubleTap();
  const point = (id: number, time: number) => ({ id, x: 0, y: 0, time });
  recognizer.down(point(1, 0));
  recognizer.up(point(1, 40));
  recognizer.down(point(1, 80));
  recognizer.down(point(2, 90));
  expect(recognizer.up(point(2, 100))).toBe(false);
  expect(recognizer.up(point(1, 110))).toBe(false);
});
