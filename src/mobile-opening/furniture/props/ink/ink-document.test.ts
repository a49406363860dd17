import { expect, test } from "vitest";
import { inkDocument, laidOver } from "./ink-document.ts";
import { createWallFrame } from "./wall-frame.ts";

const frame = createWallFrame({ center: [0, 1, 0], normal: [0, 0, 1], width: 1, height: 1 });

/** One dot for each letter, at a place of its own. */
const drawing = (letters: string) =>
  inkDocument(
    frame,
    [...letters].map((letter) => {
      const points = [{ u: letter.codePointAt(0)! / 0x10000, v: 0 }];
      return { color: "#b65c43", width: 0.012, points };
    }),
  );
const FULL = String.fromCodePoint(...Array.from({ length: 62 }, (_, at) => 0x4e00 + at));

test.each([
  ["others have drawn", { wall: "sab", drawn: "smn", before: "s" }, "sabmn"],
  ["the same was saved in another tab", { wall: "smn", drawn: "smn", before: "s" }, "smn"],
  ["others have wiped the wall", { wall: "", drawn: "smn", before: "s" }, "mn"],
  ["little room is left", { wall: FULL, drawn: "smno", before: "s" }, `${FULL}mn`],
  ["nothing was there", { wall: "a", drawn: "m", before: undefined }, "am"],
])("what was drawn is laid over a wall where meanwhile %s", (_, { wall, drawn, before }, all) => {
  const joined = laidOver(drawing(wall), drawing(drawn), before && drawing(before));
  expect(joined).toEqual(drawing(all));
});
