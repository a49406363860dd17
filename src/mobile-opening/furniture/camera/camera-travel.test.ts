/*
 * Flies a camera through a small box room and checks where it ends, why a flight is refused and
 * what stops it on the way. The set-up places the camera, adds a wall across the direct line on
 * request, and steps the flight until an update reports no movement. Obstacles are also added
 * after planning, to show that the room is tested again in each frame.
 */
import { Vector3 } from "three";
import { expect, test } from "vitest";
import { box, boxRoom, cameraAt } from "../testing/box-room.ts";
import type { CameraShot } from "./camera-shot.ts";
import { sampleCameraSubject } from "./camera-subject.ts";
import { createCameraTravel, type FlightOptions } from "./camera-travel.ts";

/**
 * The start mirrored in x, 4 m away in a straight line.
 */
const SHOT: CameraShot = { eye: [2, 1, 2], target: [0, 1, 0], fov: 40 };

function setUp({ walled = false, reducedMotion = false } = {}) {
  const room = boxRoom();
  if (walled) room.root.add(box([0.1, 3, 3], [0, 1.5, 2.5]));
  const camera = cameraAt([-2, 1, 2], [0, 1, 0]);
  const travel = createCameraTravel({ camera, getContext: () => room, reducedMotion });
  const fly = () => {
    const eyes: Vector3[] = [];
    // Each call asks for 0.2 s but counts for 0.05 s; the cap ends a flight that would never
    // finish. Positions are cloned because the camera moves in place.
    while (travel.update(0.2) && eyes.length < 2000) eyes.push(camera.position.clone());
    return eyes;
  };
  return { ...room, camera, travel, fly };
}

// A direct 4 m takes 0.85 + 4 / 16 = 1.1 s; reduced motion caps that at 0.75 s.
test.each([
  [false, 1.1],
  [true, 0.75],
])(
  "a flight (reduced motion: %s) ends exactly at its shot, in frames of 0.05 s at most",
  (reducedMotion, seconds) => {
    const { camera, travel, fly } = setUp({ reducedMotion });
    expect(travel.start(SHOT)).toBe(true);
    expect(camera.position.x).toBe(-2);
    expect(fly().length).toBeGreaterThanOrEqual(Math.floor(seconds / 0.05));
    expect([camera.position.toArray(), camera.fov]).toEqual([[2, 1, 2], 40]);
    expect(travel.snapshot()).toMatchObject({
      active: false,
      error: undefined,
      duration: seconds,
      progress: 1,
    });
  },
);

// In order: target at the eye, too narrow a lens, 17 points where 16 are allowed, an eye in the
// wall, the direct line barred, a given waypoint that doesn't clear the wall, no edge accepted but
// one of zero length, and a point behind the shot's eye.
test.each<[CameraShot, FlightOptions, string]>([
  [{ ...SHOT, target: [2, 1, 2] }, {}, "镜头参数无效"],
  [{ ...SHOT, fov: 9.9 }, {}, "镜头参数无效"],
  [SHOT, { subjectPoints: Array(17).fill([0, 1, 0]) }, "镜头参数无效"],
  [{ ...SHOT, eye: [0, 1, 2.5] }, {}, "目标镜头被物件遮挡，无法安全到达"],
  [SHOT, { directOnly: true }, "直达路径受阻"],
  [SHOT, { waypoints: [[-1, 1, 3]] }, "指定镜头路径存在遮挡"],
  [SHOT, { validateSegment: (a, b) => a.equals(b) }, "没有找到可安全通过的镜头路径"],
  [SHOT, { subjectPoints: [[3, 1, 3]] }, "当前路径无法保持目标构图"],
])("%j with %j is refused", (shot, options, error) => {
  const { travel } = setUp({ walled: true });
  expect([travel.start(shot, options), travel.error]).toEqual([false, error]);
});

test("the way round a wall stops at each of its corners", () => {
  const { travel, fly } = setUp({ walled: true });
  expect(travel.start(SHOT)).toBe(true);
  // The first waypoint is the start; the last is the shot, so more than one left means a real
  // detour.
  const corners = travel.snapshot().waypoints.slice(1);
  const eyes = fly();
  expect(corners.length).toBeGreaterThan(1);
  for (const corner of corners) {
    expect(Math.min(...eyes.map((eye) => eye.distanceTo(new Vector3(...corner))))).toBeLessThan(
      1e-6,
    );
  }
});

test("what comes into the way stops the camera before it", () => {
  const { root, camera, travel, fly } = setUp();
  travel.start(SHOT);
  // Added once the route is fixed, so the sweep of a single frame has to find it.
  root.add(box([0.1, 3, 3], [1, 1.5, 2.5]));
  fly();
  expect(travel.error).toBe("路径出现遮挡，镜头已停在安全位置");
  expect(camera.position.x).toBeLessThan(0.87);
});

test("a flight to a subject that something hides never starts", () => {
  const { root, piece, travel } = setUp();
  const subject = sampleCameraSubject([piece]);
  // The same shot must succeed first, so that the refusal below can be put down to the added box.
  expect(travel.start(SHOT, { subject }) && travel.approachClear()).toBe(true);
  root.add(box([1, 2, 1], [0.9, 1, 0.9]));
  expect([travel.start(SHOT, { subject }), travel.error]).toEqual([
    false,
    "目标被其他物件遮挡，保留当前镜头",
  ]);
});
