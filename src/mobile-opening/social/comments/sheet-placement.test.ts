import { expect, test } from "vitest";
import { fitCommentSheet, type Placement, placeCommentSheet } from "./sheet-placement.ts";

const box = (width: number, height: number) => ({ left: 0, top: 0, width, height });

test.each([
  [700, 700, 518],
  [600, 600, 510],
  [1000, 1000, 620],
  [700, 300, 288],
])("a host of %i with %i visible gives a sheet of %i", (host, visible, height) => {
  const sheet = fitCommentSheet(box(390, host), box(390, visible));
  expect(sheet).toEqual({ left: 0, top: visible - height, width: 390, height });
});

/** Host width and height, the visible height, and the pinch. The field has the focus throughout. */
type Step = [width: number, height: number, visible: number, scale?: number];

function play(...steps: Step[]) {
  let placement: Placement | undefined;
  return steps.map(([width, height, visible, scale = 1]) => {
    const viewport = { ...box(width, visible), scale };
    const frame = { host: box(width, height), viewport, isOpen: true, isFocused: true };
    const placed = placeCommentSheet(placement, frame);
    placement = placed.placement;
    return [placed.isAboveKeyboard, placed.box.top + placed.box.height, placed.box.height];
  });
}

test("neither a toolbar nor a pinch is a keyboard", () => {
  const frames = play([390, 800, 800], [390, 800, 700], [390, 800, 400, 2]);
  expect(frames.map(([hasKeyboard]) => hasKeyboard)).toEqual([false, false, false]);
});

test("the sheet stays above the keyboard through a rotation, and comes down with it", () => {
  expect(
    play([390, 800, 800], [390, 500, 500], [800, 400, 180], [800, 400, 190], [800, 400, 400]),
  ).toEqual([
    [false, 800, 592],
    [true, 500, 488],
    [true, 180, 168],
    [true, 190, 178],
    [false, 400, 340],
  ]);
});

test("a keyboard that arrives in one frame with a rotation is recognised", () => {
  expect(play([390, 800, 800], [800, 400, 180])[1]).toEqual([true, 180, 168]);
});
