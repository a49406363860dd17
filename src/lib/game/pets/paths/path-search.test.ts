import { expect, test } from "vitest";
import { linearCongruence } from "../../../linear-congruence.ts";
import { type PetPoint, pointAhead, segmentGap, yawToward } from "../ground/ground-step.ts";
import type { PetContact } from "../habitat/pet-habitat.ts";
import {
  createPetPathSearch,
  createWayOutSearch,
  type PetPathOptions,
  type PetPose,
} from "./path-search.ts";

const at = (x: number, z: number, y = 0) => ({ x, y, z });
const START = at(0, 0);
const PILLAR = at(0, 1);
const aroundPillar: PetContact = (x, z) =>
  Math.hypot(x - PILLAR.x, z - PILLAR.z) < 0.2 ? null : 0;

function search(to: PetPoint, contact: PetContact, options?: PetPathOptions) {
  let asked = 0;
  const counted: PetContact = (...place) => {
    asked += 1;
    return contact(...place);
  };
  const running = createPetPathSearch(START, to, counted, options);
  for (;;) {
    asked = 0;
    const result = running.advance(1000, 12);
    expect(asked).toBeLessThanOrEqual(12);
    if (result) return result;
  }
}

test("a route leads around what is in the way, twelve queries at a time", () => {
  const { status, points } = search(at(0, 2), aroundPillar, { initialYaw: 0 });
  expect([status, points.at(-1)]).toEqual(["reachable", at(0, 2)]);
  for (const [index, point] of points.entries())
    expect(segmentGap(PILLAR, points[index - 1] ?? START, point)).toBeGreaterThan(0.19);
});

test("a search has queries enough to get round a long table", () => {
  const aroundTable: PetContact = (x, z) => (Math.abs(x) < 1.3 && Math.abs(z - 1) < 0.5 ? null : 0);
  const { status, points } = search(at(0, 2), aroundTable, { initialYaw: 0 });
  expect([status, points.at(-1)]).toEqual(["reachable", at(0, 2)]);
});

const deadEnd: PetContact = (x, z, _y, yaw) =>
  Math.abs(x) < 0.01 && z < 1.1 && Math.abs(Math.sin(yaw)) < 0.1 ? 0 : null;

test.each<[string, PetPoint, PetContact, PetPathOptions, object]>([
  ["too far", at(7.01, 0), () => 0, {}, { status: "invalid", queries: 0 }],
  ["too high", at(1, 0, 0.17), () => 0, {}, { status: "invalid" }],
  ["not straight", at(0, 2), aroundPillar, { directOnly: true }, { status: "blocked" }],
  ["out of queries", at(1, 0), () => 0, { maxQueries: 0 }, { status: "budget", queries: 2 }],
  ["out of nodes", at(0, 2), aroundPillar, { maxNodes: 2 }, { status: "budget", expanded: 2 }],
  ["to where nobody can stand", PILLAR, aroundPillar, {}, { status: "budget", expanded: 0 }],
  ["into a dead end", at(0, 1), deadEnd, { directOnly: true }, { status: "reachable" }],
  [
    "and out again",
    at(0, 1),
    deadEnd,
    { directOnly: true, reversible: true },
    { status: "blocked" },
  ],
  ["turning in it", at(0, -1), deadEnd, { initialYaw: 0, directOnly: true }, { status: "blocked" }],
  ["backwards", at(0, -1), deadEnd, { initialYaw: 0, facing: 0 }, { status: "reachable" }],
])("%s", (_, to, contact, options, result) => {
  expect(search(to, contact, options)).toMatchObject(result);
});

const SEED = 3;

test(`seed ${SEED}: in random rooms every step of a route was proved, and nothing was asked twice`, () => {
  const random = linearCongruence(SEED);
  let bends = 0;
  for (let room = 0; room < 60; room += 1) {
    const pillars = Array.from({ length: 12 }, () => at(3 * random() - 1.5, 0.4 + 1.4 * random()));
    const stands: PetContact = (x, z, _y, yaw) => {
      const ends = [-0.2, 0.2].map((ahead) => pointAhead(at(x, z), yaw, ahead));
      return pillars.some((pillar) => segmentGap(pillar, ends[0], ends[1]) < 0.12) ? null : 0;
    };
    const asked: string[] = [];
    const contact: PetContact = (x, z, y, yaw, ...rest) => {
      asked.push([x, z, y, yaw].join());
      return stands(x, z, y, yaw, ...rest);
    };
    const { points } = search(at(0, 2.2), contact, { initialYaw: random() - 0.5 });
    expect(new Set(asked).size).toBe(asked.length);
    for (const [index, point] of points.entries()) {
      const from = points[index - 1] ?? START;
      for (const part of [0, 0.2, 0.4, 0.6, 0.8, 1]) {
        const [x, z] = [from.x + part * (point.x - from.x), from.z + part * (point.z - from.z)];
        expect(stands(x, z, 0, yawToward(from, point)), `room ${room}`).toBe(0);
      }
    }
    bends += Math.max(0, points.length - 1);
  }
  expect(bends).toBeGreaterThan(50);
});

test("an escape ends off the line that it flees", () => {
  const escapeSegment = { from: at(0, -1), to: at(0, 3), gap: 0.15 };
  const { points } = search(START, () => 0, { escapeSegment });
  expect(Math.abs(points.at(-1)!.x)).toBeGreaterThanOrEqual(0.15);
});

/** A body of half a metre's length among walls that are points of a grid. */
const between =
  (isWall: (x: number, z: number) => boolean): PetContact =>
  (x, z, _y, yaw) =>
    [-0.25, -0.15, -0.05, 0.05, 0.15, 0.25].some((ahead) => {
      const point = pointAhead(at(x, z), yaw, ahead);
      return isWall(point.x, point.z);
    })
      ? null
      : 0;

const straightAlley = (x: number, z: number) => z > -0.4 && (Math.abs(x) > 0.08 || z > 0.35);
/** Its way out has a corner that no body turns round without going back and forth. */
const bentAlley = (x: number, z: number) =>
  z > 0.35 || x < -0.1 || (x > 0.1 && (z < -0.55 || z > -0.25)) || z < -0.65;

test.each<[string, (x: number, z: number) => boolean, boolean]>([
  ["backwards out of an alley", straightAlley, false],
  ["but not forwards", straightAlley, true],
  ["round a corner", bentAlley, false],
  ["nowhere from a cell", (x, z) => Math.hypot(x, z) > 0.4, false],
])("a way leads %s, and each step of it was proved", (name, isWall, forwardOnly) => {
  const contact = between(isWall);
  const goal = { from: START, distance: 0.65, forwardOnly };
  const running = createWayOutSearch(START, goal, contact, { initialYaw: 0 });
  const { status, points } = running.advance(60_000, 1e6)!;
  const isOut = !/not|nowhere/.test(name);
  expect(status).toBe(isOut ? "reachable" : "blocked");
  let before: PetPose = { ...START, yaw: 0 };
  for (const pose of points) {
    expect(before.yaw === pose.yaw || segmentGap(before, pose, pose) < 1e-9).toBe(true);
    for (const part of [0.25, 0.5, 0.75, 1]) {
      const mix = (from: number, to: number) => from + part * (to - from);
      const [x, z] = [mix(before.x, pose.x), mix(before.z, pose.z)];
      expect(contact(x, z, 0, mix(before.yaw, pose.yaw))).toBe(0);
    }
    before = pose;
  }
  if (isOut) expect(Math.hypot(before.x, before.z)).toBeGreaterThan(0.64);
});

test("nothing is asked while geometry is prepared, and a failed preparation fails the search", async () => {
  const work = Promise.reject(new Error("no index"));
  const preparation = {
    current: () => true,
    prepareArea: () => work,
    prepareContact: () => work,
    dispose() {},
  };
  const running = createPetPathSearch(START, at(1, 0), () => expect.unreachable(), { preparation });
  expect([running.advance(1000), running.preparing]).toEqual([null, true]);
  await work.catch(() => {});
  expect(() => running.advance()).toThrow("no index");
  running.dispose();
  expect(() => running.advance()).toThrow("Pet path preparation retired");
});
