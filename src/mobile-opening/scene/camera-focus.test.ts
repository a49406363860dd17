import { PerspectiveCamera, Quaternion, Vector3 } from "three";
import { describe, expect, test } from "vitest";
import { createCameraFocus } from "./camera-focus.ts";
import { calculateFocusView, type FocusViewInput } from "./scene-focus.ts";

describe("close-up of a point", () => {
  const input: FocusViewInput = {
    view: { yaw: 0.3, pitch: 0.2, zoom: 1 },
    hit: { x: 1, y: 0.5, z: 2 },
    target: { x: 0, y: 0, z: 0 },
    right: { x: 1, y: 0, z: 0 },
    up: { x: 0, y: 1, z: 0 },
    direction: { x: 0, y: 0, z: 1 },
    radius: 5,
    fittedDistance: 12,
  };

  test("comes nearer, puts the point in the middle and keeps the angle", () => {
    expect(calculateFocusView(input)).toEqual({
      yaw: 0.3,
      pitch: 0.2,
      zoom: (2 + 4.2) / 12,
      panX: -0.2,
      panY: -0.1,
    });
  });

  test("never moves away from a point that is close already", () => {
    const hit = { x: 0, y: 0, z: 9.2 };
    const view = { ...input.view, zoom: 0.8 };
    expect(calculateFocusView({ ...input, view, hit })?.zoom).toBeCloseTo(0.8);
  });

  test.each<[string, Partial<FocusViewInput>]>([
    ["a point behind the camera", { hit: { x: 0, y: 0, z: 13 } }],
    ["a nearest zoom beyond the point", { hit: { x: 0, y: 0, z: 6 }, maxZoom: 0.4 }],
    ["a room without size", { radius: 0 }],
    ["a ratio that keeps everything", { distanceRatio: 1 }],
    ["a broken view", { view: { yaw: Number.NaN, pitch: 0, zoom: 1 } }],
  ])("has no view for %s", (_, change) => {
    expect(calculateFocusView({ ...input, ...change })).toBeUndefined();
  });
});

describe("camera transition", () => {
  function cameraAt(eye: Vector3, target: Vector3) {
    const camera = new PerspectiveCamera();
    camera.position.copy(eye);
    camera.lookAt(target);
    camera.updateMatrixWorld();
    return camera;
  }
  const lookFrom = (eye: Vector3, target: Vector3) => cameraAt(eye, target).quaternion;

  test("starts at the camera's pose, looks along the line of sight and ends at the final pose", () => {
    const target = new Vector3(0, 1, 0);
    const start = cameraAt(new Vector3(4, 3, 5), new Vector3(1, 1, 1));
    const end = new Vector3(-2, 4, -3);
    const focus = createCameraFocus(start, target, end);
    expect(focus.quaternionAt(start.position, target, 0)!.angleTo(start.quaternion)).toBeLessThan(
      1e-7,
    );
    const eye = new Vector3().lerpVectors(start.position, end, 0.4);
    const seen = focus.targetAt(target, 0.4);
    const forward = new Vector3(0, 0, -1).applyQuaternion(focus.quaternionAt(eye, seen, 0.4)!);
    expect(forward.angleTo(seen.clone().sub(eye))).toBeLessThan(1e-6);
    expect(focus.quaternionAt(end, target, 1)!.angleTo(lookFrom(end, target))).toBeLessThan(1e-6);
  });

  test("passes over the top of a room without spinning", () => {
    const centre = new Vector3();
    const eyeAt = (turn: number) =>
      new Vector3(0, Math.cos(turn), Math.sin(turn)).multiplyScalar(8);
    const focus = createCameraFocus(cameraAt(eyeAt(1), centre), centre, eyeAt(-0.6));
    let previous: Quaternion | undefined;
    for (let mix = 0; mix <= 1; mix += 0.01) {
      const pose = focus.quaternionAt(eyeAt(1 - 1.6 * mix), centre, mix)!;
      if (previous) expect(pose.angleTo(previous)).toBeLessThan(0.1);
      previous = pose;
    }
  });

  test("blends plainly to a target behind the view, and has no answer for an eye on its target", () => {
    const start = cameraAt(new Vector3(0, 0, 0), new Vector3(0, 0, -1));
    const behind = new Vector3(1, 0, 5);
    const end = new Vector3(0, 0, 3);
    const half = new Quaternion().slerpQuaternions(start.quaternion, lookFrom(end, behind), 0.5);
    const focus = createCameraFocus(start, behind, end);
    expect(focus.quaternionAt(start.position, behind, 0.5)!.angleTo(half)).toBeLessThan(1e-6);
    focus.targetAt(end, 0.5);
    expect(focus.quaternionAt(start.position, behind, 0.5)).toBeUndefined();
  });
});
