import { Quaternion, Vector3 } from "three";
import { expect, it } from "vitest";
import { motionFacing, type SphereMotion, speedOf } from "./sphere-motion.ts";
import {
  advanceSphereAmbient,
  advanceSphereMotion,
  beginSphereDrag,
  createSphereMotion,
  dragSphereMotion,
  releaseSphereDrag,
} from "./style-sphere.ts";

const turned = ({ quaternion }: SphereMotion, point = [0, 0, 1]) =>
  new Vector3().fromArray(point).applyQuaternion(new Quaternion(...quaternion));
const yaw = (motion: SphereMotion) => Math.asin(turned(motion).x);
const drag = (dx: number, dy: number, ms: number) =>
  dragSphereMotion(beginSphereDrag(createSphereMotion()), dx, dy, ms);

it("follows the finger, and caps a fling's speed in its direction", () => {
  expect(yaw(drag(100, 0, 16))).toBeCloseTo(0.6);
  expect(turned(drag(0, 50, 16)).y).toBeCloseTo(-Math.sin(0.3));
  const { velocity } = releaseSphereDrag(drag(400, 300, 16));
  expect([velocity.x, velocity.y]).toEqual([expect.closeTo(2.4), expect.closeTo(3.2)]);
});

it.each([{ cancelled: true }, { reducedMotion: true }, { stale: true }])(
  "doesn't coast when %o",
  (why) => {
    expect(speedOf(releaseSphereDrag(drag(100, 0, 16), why))).toBe(0);
  },
);

it.each([8, 33, 500])("coasts the same way at %i ms a frame", (stepMs) => {
  let motion: SphereMotion = {
    ...createSphereMotion(),
    velocity: { x: 0, y: 2 },
    phase: "inertia",
  };
  while (motion.phase === "inertia") motion = advanceSphereMotion(motion, stepMs);
  expect(yaw(motion)).toBeCloseTo((2 - 0.025) / 4.8, 2);
});

it("begins to turn by itself softly, after the pause", () => {
  const speeds = [2800, 3700, 9000].map(
    (idle) => yaw(advanceSphereAmbient(createSphereMotion(), 50, idle)) / 0.05,
  );
  expect(speeds).toEqual([0, expect.closeTo(0.0225, 4), expect.closeTo(0.045, 4)]);
});

it("turns a cell on the far side to the front without standing it on its head", () => {
  const normal = [0, 0.6, -0.8];
  expect(turned(motionFacing(normal), normal).z).toBeCloseTo(1);
  expect(turned(motionFacing(normal), [0, 1, 0]).y).toBeCloseTo(0.8);
});
