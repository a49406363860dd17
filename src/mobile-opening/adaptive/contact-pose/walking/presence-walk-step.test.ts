import { Vector3 } from "three";
import { expect, it } from "vitest";
import { planWalkStep, walkSwingDuration } from "./presence-walk-step.ts";

const on = (x: number, z: number) => new Vector3(x, 0, z);
/** A leg that reaches 0.6 m around its foot. */
const leg = { root: on(0, 0), hip: new Vector3(0, 0.86, 0), upper: 0.5, lower: 0.503 };

it.each([
  ["up to the horizon", on(0, 0), [], 0.42, false],
  ["until the leg runs out", on(0, -0.4), [on(0, 2)], 0.2, false],
  ["round a corner", on(0, -0.36), [on(0, 0.12), on(2, 0.12)], 0.42, false],
  ["round a corner, out of reach", on(-0.2, -0.36), [on(0, 0.12), on(2, 0.12)], 0.28, false],
  ["to the path's end", on(0, 0), [on(0, 0), on(0, 0.3)], 0.3, true],
  ["nowhere beside the line", on(0.7, 0), [on(0, 2)], 0, false],
])("lets a planted leg carry the root %s", (_, supportFoot, path, reach, reachesPathEnd) => {
  expect(planWalkStep({ ...leg, supportFoot, path, speed: 1, direction: on(0, 1) })).toMatchObject({
    reachDistance: expect.closeTo(reach, 6),
    duration: expect.closeTo(Math.max(1 / 60, 0.85 * reach), 6),
    reachesPathEnd,
  });
});

it("keeps a swinging foot below three times the walking speed", () => {
  const swing = { from: on(0, 0), to: on(0, 1), lift: 0, speed: 1, reachDuration: 0.2 };
  expect(walkSwingDuration(swing)).toBeCloseTo(0.5);
  expect(walkSwingDuration({ ...swing, lift: 0.5 })).toBeGreaterThan(0.6);
  expect(walkSwingDuration({ ...swing, to: on(0, 0) })).toBe(0.2);
  expect(walkSwingDuration({ ...swing, lift: -0.1 })).toBeNull();
});
