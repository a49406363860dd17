import { expect, test } from "vitest";
import { matchSphereToMap } from "./fold-matching.ts";
import {
  boundOffset,
  cellAhead,
  layoutHexes,
  nearestHex,
  offsetForCell,
  scaleLayout,
} from "./hex-geometry.ts";
import {
  advanceMotion,
  beginDrag,
  createMotion,
  dragTo,
  type HexMotion,
  magnetizeMotion,
  releaseMotion,
} from "./hex-motion.ts";

const disc = (count: number) => layoutHexes(count, 390, 844, { shape: "disc" });
const field = disc(252);
const origin = { x: 0, y: 0 };

/** A drag to the left at this speed, whose last move is at 200 ms. */
function fling(speed: number, layout = field): HexMotion {
  let motion = beginDrag(layout, createMotion(layout), origin, 0);
  for (let time = 10; time <= 200; time += 10)
    motion = dragTo(layout, motion, { x: (-speed * time) / 1000, y: 0 }, time);
  return motion;
}

function settle(start: HexMotion, layout = field): HexMotion {
  let motion = start;
  for (let frame = 0; frame < 500 && motion.phase !== "idle"; frame += 1)
    motion = advanceMotion(layout, motion, 16);
  return motion;
}

test("a disc is numbered ring by ring, clockwise from above the left", () => {
  const { cells, stepX, stepY } = disc(19);
  const places = cells.map(
    ({ x, y }) =>
      `${((x - cells[0].x) / stepX).toFixed(1)},${Math.round((y - cells[0].y) / stepY)}`,
  );
  expect(places.slice(1, 9).join(" ")).toBe(
    "-0.5,-1 0.5,-1 1.0,0 0.5,1 -0.5,1 -1.0,0 -1.5,-1 0.0,-2",
  );
  expect([places[13], places[18]]).toEqual(["-1.0,-2", "-2.0,0"]);
  expect(field).toMatchObject({ columns: 17, rows: 19, hexWidth: 160, stepX: 166 });
  expect(layoutHexes(252, 1440, 900)).toMatchObject({ columns: 15, rows: 17, hexWidth: 190 });
});

test("scales are absolute and bounded", () => {
  expect([0.01, 2, Number.NaN].map((scale) => scaleLayout(field, scale).scale)).toEqual([
    0.06, 1.3, 1,
  ]);
  expect(scaleLayout(scaleLayout(field, 0.5), 1)).toEqual(field);
});

test("an empty layout selects nothing, and an impossible one is refused", () => {
  const motion = createMotion(disc(0));
  expect(motion).toMatchObject({ selectedIndex: -1, offset: origin });
  expect(beginDrag(disc(0), motion, origin, 0)).toBe(motion);
  expect(() => layoutHexes(1.5, 390, 844)).toThrow(RangeError);
  expect(() => layoutHexes(3, 0, 844)).toThrow(RangeError);
});

test("ties go to the earlier cell, and an arrow at the edge leads nowhere", () => {
  const [a, b] = [offsetForCell(field, 0), offsetForCell(field, 3)];
  expect(nearestHex(field, { x: (a.x + b.x) / 2, y: a.y })?.index).toBe(0);
  expect(cellAhead(disc(7), 0, { x: 0, y: -1 })?.index).toBe(1);
  expect(cellAhead(disc(7), 3, { x: 1, y: 0 })).toBeUndefined();
});

test("an overscroll is a rubber band that a new drag takes over without a jump", () => {
  const one = disc(1);
  const rest = createMotion(one);
  const offset = boundOffset(one, { ...rest.offset, x: rest.offset.x + 144 }, one.anchor, {
    elastic: true,
  });
  expect(offset.x - rest.offset.x).toBeCloseTo(48);
  const held = beginDrag(one, { ...rest, offset }, origin, 5);
  expect(dragTo(one, held, origin, 6).offset.x).toBeCloseTo(offset.x);
  expect(dragTo(one, held, { x: 9, y: 9 }, 4)).toBe(held);
});

test("the magnet pulls without stealing the finger", () => {
  const dragged = fling(100);
  const pulled = magnetizeMotion(field, dragged);
  expect(pulled.offset.x).toBeGreaterThan(dragged.offset.x);
  expect(dragTo(field, pulled, { x: -20, y: 0 }, 210).offset).toEqual(dragged.offset);
});

test.each([
  ["a fling", 1000, 289, {}, "inertia", 15],
  ["a stale fling", 1000, 291, {}, "spring", 3],
  ["a slow drag", 70, 200, {}, "spring", 0],
  ["a magnetic fling", 400, 200, { magnetic: true }, "spring", 3],
  ["a cancelled fling", 1000, 200, { cancelled: true }, "spring", 0],
  ["a fling under reduced motion", 1000, 200, { reducedMotion: true }, "idle", 3],
])("%s comes to rest exactly on its cell", (_, speed, time, manner, phase, cell) => {
  const released = releaseMotion(field, fling(speed), time, manner);
  expect(released.phase).toBe(phase);
  expect(settle(released)).toEqual(createMotion(field, { selectedIndex: cell }));
});

test("a glide turns back at the edge, and a long pause between frames is one short step", () => {
  const small = disc(19);
  const released = releaseMotion(small, fling(1500, small), 200);
  expect(settle(released, small).selectedIndex).toBe(15);
  expect(advanceMotion(small, released, 64).phase).toBe("spring");
  expect(advanceMotion(small, released, 500)).toEqual(advanceMotion(small, released, 64));
});

test("unfolding puts the picked room into the middle and keeps each neighbour on its side", () => {
  const rooms = [..."abcdefghij"].map((id) => ({ id }));
  const layout = disc(rooms.length);
  const [middle] = layout.cells;
  const islands = [..."hjbaicf"].map((id, at) => ({
    id,
    x: 90 + (layout.cells[at].x - middle.x) / 5,
    y: 300 + (layout.cells[at].y - middle.y) / 5,
  }));
  const order = matchSphereToMap(rooms, islands.toReversed(), layout, "h").map(({ id }) => id);
  expect(order.slice(0, 7).join("")).toBe("hjbaicf");
  expect(order.toSorted().join("")).toBe("abcdefghij");
});
