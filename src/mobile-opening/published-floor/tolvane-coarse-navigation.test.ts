import { Vector3 } from "three";
import { describe, expect, it } from "vitest";
import { between, createRandom } from "../../../sample-world/random.ts";
import { ROOM_KEYS } from "../../../sample-world/rooms/index.ts";
import { openSampleRoom } from "../../../sample-world/testing/sample-room.ts";
import { block, boxRoom } from "../room-model/testing/box-room.ts";
import type { CoarseRoom } from "./coarse-floor.ts";
import { createSlowFloor, lengthOf } from "./testing/slow-floor.ts";
import { BODY_CLEARANCE } from "./tolvane-coarse-navigation.ts";
import { createTolvanePlayableRoom } from "./tolvane-playable-floor.ts";

const SEED = Number(process.env.SEED) || 1;
/** What is left of the body's clearance where the cells fall worst. */
const LEAST_CLEARANCE = 0.16;

const at = (x: number, z: number, y = 0) => new Vector3(x, y, z);

/** Follows a route as the director does, and answers every place that it stood at. */
function walk(room: CoarseRoom, route: readonly Vector3[]): Vector3[] {
  const places = [route[0]];
  for (const waypoint of route) {
    for (let from = places.at(-1)!; from.x !== waypoint.x || from.z !== waypoint.z; ) {
      const left = Math.hypot(waypoint.x - from.x, waypoint.z - from.z);
      const to = left <= 0.005 ? waypoint : from.clone().lerp(waypoint, 0.005 / left);
      const receipt = room.admitMovementStep({ from, to });
      const isGood = receipt.status === "supported" && room.graph.destination(to);
      if (!isGood) throw new Error(`Stuck at ${from.toArray()}`);
      from = receipt.position!;
      places.push(from);
    }
  }
  return places;
}

it.each(ROOM_KEYS)(
  `walks to every place of the %s that a body can get to (SEED=${SEED})`,
  (key) => {
    const { root, floor } = openSampleRoom(key);
    const room = createTolvanePlayableRoom({ root });
    // A hand's breadth more, for gaps that the body would just scrape through.
    const slow = createSlowFloor(root, floor, BODY_CLEARANCE + 0.03);
    const wayFromHome = slow.waysFrom(room.home);
    const random = createRandom(SEED);
    let [here, walks, legs] = [room.home, 0, 0];
    for (let tap = 0; tap < 200; tap += 1) {
      const target = at(
        between(random, floor.minX, floor.maxX),
        between(random, floor.minZ, floor.maxZ),
      );
      const route = room.graph.route(here, target);
      expect(route !== null).toBe(room.graph.destination(target) !== null);
      if (!route) {
        expect(wayFromHome(target), `refused ${target.toArray()}`).toBe(Infinity);
        continue;
      }
      const places = walk(room, route);
      expect(places.find((place) => !slow.fits(place, LEAST_CLEARANCE))).toBeUndefined();
      here = places.at(-1)!;
      expect([here.x, here.z]).toEqual([target.x, target.z]);
      walks += 1;
      legs += route.length - 1;
    }
    expect(walks).toBeGreaterThan(30);
    expect(legs / walks).toBeLessThan(4);
  },
);

describe("in a plain room", () => {
  const open = (...things: Parameters<typeof boxRoom>) =>
    createTolvanePlayableRoom({ root: boxRoom(...things).root });

  it("crosses a rug, passes under a lamp, and goes round a hidden wall with room for the arms", () => {
    const wall = Object.assign(block(-2, [-0.05, 0, -2], [0.05, 2.5, 0.5]), { visible: false });
    const rug = block(0, [-1.5, 0, 1], [1.5, 0.02, 1.8]);
    const room = open([wall, rug, block(1, [-0.2, 1.8, 1.2], [0.2, 2.2, 1.6])]);
    expect(room.graph.route(at(-1.5, 1.4), at(1.5, 1.4))).toHaveLength(2);
    const around = room.graph.route(at(-1, -1), at(1, -1))!;
    expect(around.length).toBeLessThanOrEqual(6);
    expect(lengthOf(around)).toBeLessThan(4.4);
    const gaps = walk(room, around).map(({ x, z }) => Math.hypot(Math.abs(x) - 0.05, z - 0.5));
    expect(Math.min(...gaps)).toBeGreaterThan(0.22);
    expect(room.structuralCollision.bodySegment(at(-1, -1), at(1, -1))).toBe(false);
  });

  it("has no place on a bed, beside it or inside a wardrobe, and moves no point", () => {
    const { graph } = open([
      block(0, [-2, 0, -2], [-0.5, 0.5, 0]),
      block(1, [0.5, 0, -2], [2, 2.2, -1]),
    ]);
    const refused = [at(-1.2, -1), at(-0.4, -1), at(1.2, -1.5), at(3, 0), at(Number.NaN, 0)];
    expect(refused.map(graph.destination)).toEqual(refused.map(() => null));
    const beside = graph.destination(at(-0.31, -0.5, 0.4))!;
    expect(beside.toArray()).toEqual([-0.31, expect.closeTo(0.006, 6), -0.5]);
    expect(graph.route(beside, beside)).toEqual([beside]);
  });

  it("steps over a seam, and keeps away from a hole", () => {
    const room = open([], {
      floors: [
        block(-1, [-2, -0.1, -2], [0, 0, 2]),
        block(-1, [0.03, -0.1, -2], [2, 0, 0]),
        block(-1, [1, -0.1, 0], [2, 0, 2]),
      ],
    });
    expect(room.graph.destination(at(0.5, 1))).toBeNull();
    const places = walk(room, room.graph.route(at(-1, 1.5), at(1.5, 1.5))!);
    expect(Math.min(...places.map(({ z }) => z))).toBeLessThan(-0.05);
  });

  it("goes up and down one step, round what stands there, and climbs no ledge or low wall", () => {
    const slab = (minX: number, maxX: number, top: number) =>
      block(-1, [minX, -0.6, -2], [maxX, top, 2]);
    const shelf = block(1, [1.4, 0.3, -0.5], [2, 0.4, 2]);
    const room = open([shelf], {
      floors: [
        slab(-2, -1.401, -0.2),
        slab(-1.399, -1, -0.2),
        slab(-1, 1, 0),
        slab(1, 2.4, 0.2),
        slab(2.4, 4, 0.5),
      ],
    });
    const { graph } = room;
    const [low, high] = [at(-1.6, 1), at(1.7, -1)];
    const places = [low, high, low].slice(1).flatMap((to, before) => {
      return walk(room, graph.route([low, high][before], to)!);
    });
    const heights = places.map(({ y }) => y);
    expect(heights.at(-1)).toBeCloseTo(-0.194);
    expect(Math.max(...heights)).toBeCloseTo(0.206);
    const deepest = Math.max(...heights.slice(1).map((y, before) => heights[before] - y));
    expect(deepest).toBeCloseTo(0.06);
    expect([at(1.7, 0), at(3, 0)].map(graph.destination)).toEqual([null, null]);

    const wall = block(-2, [-0.1, 0, -2], [0.1, 0.2, 2]);
    const ledge = block(-3, [-2, 0, 1.65], [2, 0.2, 2]);
    const ends = [-1, 1].map((x) => open([wall, ledge]).graph.destination(at(x, 0)));
    expect(ends).toContain(null);
    expect(open([ledge]).graph.destination(at(0, 1.75))).toBeNull();

    const terraces = [
      block(-1, [-2, -0.6, 0], [2, 0, 2]),
      block(-1, [-2, -0.6, -2], [0, -0.2, 0]),
      block(-1, [0, -0.6, -2], [2, 0.2, 0]),
    ];
    const way = open([], { floors: terraces }).graph.route(at(-1, -1), at(1, -1))!;
    expect(way.some(({ z }) => z > 0)).toBe(true);
  });

  it("is lived in where most of the home can be reached, behind no bed that divides it, and on no lawn", () => {
    const bed = block(1, [0, 0, -2], [1, 0.5, 2]);
    const floors = [block(-1, [-2, -0.1, -2], [2, 0, 2]), block(-1, [2, -0.1, -2], [6, 0.1, 2])];
    const { home, graph } = open([bed], { floors });
    expect(home.x).toBeGreaterThan(1);
    expect(home.y).toBeCloseTo(0.006);
    expect(graph.route(home, at(5, 0))).not.toBeNull();
    const lawn = block(-1, [2, -0.1, -2], [9, 0.1, 2]);
    const rail = block(1, [1.5, 0, -2], [2, 0.5, 2]);
    expect(open([rail], { floors: [floors[0], lawn] }).home.x).toBeLessThan(1.5);
  });

  it("finds the ground under a seam between boards, and where four tiles meet", () => {
    const ends = [-2, -0.001, 0.001, 2];
    const tiles = [0, 2].flatMap((x) =>
      [0, 2].map((z) => block(-1, [ends[x], -0.1, ends[z]], [ends[x + 1], 0, ends[z + 1]])),
    );
    const room = createTolvanePlayableRoom(boxRoom([], { floors: tiles }));
    const points = [at(0, 0, 0.5), at(0, 1, 0.5), at(1, 0, 0.5)];
    expect(points.map(room.structuralCollision.wallClear)).toEqual([true, true, true]);
    expect(points.map(room.graph.destination)).not.toContain(null);
  });

  it("tests bare points against walls only, and without a body", () => {
    const bed = block(0, [-2, 0, -2], [-0.5, 0.5, 0]);
    const { wallClear, wallSegment } = open([
      bed,
      block(-2, [0, 0, -2], [0.2, 2.5, 0]),
    ]).structuralCollision;
    const points = [at(-1, -1, 0.3), at(-0.02, -1, 0.6), at(0.1, -1, 0.6), at(2.5, 0, 0.6)];
    expect(points.map(wallClear)).toEqual([true, true, false, false]);
    expect(wallSegment(at(-1.8, -1, 0.3), at(-0.1, -1, 0.6))).toBe(true);
    expect(wallSegment(at(-0.5, -1, 0.6), at(0.7, -1, 0.6))).toBe(false);
  });
});
