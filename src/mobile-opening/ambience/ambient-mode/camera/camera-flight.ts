import { MathUtils, type PerspectiveCamera, Vector3 } from "three";
import { createCameraFocus } from "../../../scene/camera-focus.ts";
import { type AmbientShot, sightPoint } from "../shots/ambient-shot.ts";

export type FlightGoal = Pick<AmbientShot, "eye" | "look" | "resolveLook" | "up">;

/** Where the camera is wanted in this frame. */
export interface Pose {
  eye: Vector3;
  aim: Vector3;
  up: Vector3 | undefined;
  fov: number;
}

const sight = new Vector3();

/** Whether the goal looks back, by a quarter turn or more: on the way there the room would tip over. */
export function looksBack(camera: PerspectiveCamera, goal: FlightGoal): boolean {
  const now = camera.getWorldDirection(new Vector3()).setY(0).normalize();
  const then = sightPoint(goal).clone().sub(goal.eye).setY(0).normalize();
  return now.dot(then) < 0;
}

/** A flight from where the camera is now. Its end may move while it is under way. */
export function startFlight(camera: PerspectiveCamera, goal: FlightGoal) {
  const from = camera.position.clone();
  const fromFov = camera.fov;
  const focus = createCameraFocus(camera, sightPoint(goal), goal.eye, goal.up);

  /**
   * Places the camera `progress` of the way to the pose; false when the pose looks nowhere. With
   * `onward` the way leads to where another flight has just put the camera.
   */
  return (pose: Pose, progress: number, onward = false): boolean => {
    const mix = MathUtils.smoothstep(progress, 0, 1);
    camera.position.lerpVectors(from, onward ? camera.position : pose.eye, mix);
    focus.targetAt(pose.aim, mix, pose.eye, sight);
    if (!focus.quaternionAt(camera.position, sight, mix, pose.up, camera.quaternion)) return false;
    camera.fov = MathUtils.lerp(fromFov, onward ? camera.fov : pose.fov, mix);
    return true;
  };
}

export type Flight = ReturnType<typeof startFlight>;
