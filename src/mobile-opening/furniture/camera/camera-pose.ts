import { Matrix4, type PerspectiveCamera, Quaternion, type Vector3 } from "three";
import { UP } from "../../body/standing.ts";

export interface CameraPose {
  eye: Vector3;
  target: Vector3;
  quaternion: Quaternion;
  /** Vertical, in degrees. */
  fov: number;
}

const basis = new Matrix4();

export const lookingAt = (eye: Vector3, target: Vector3) =>
  new Quaternion().setFromRotationMatrix(basis.lookAt(eye, target, UP));

export const poseAt = (eye: Vector3, target: Vector3, fov: number): CameraPose => ({
  eye,
  target,
  quaternion: lookingAt(eye, target),
  fov,
});

/** `look` is the point that the camera's users share as what it looks at. */
export function applyPose(camera: PerspectiveCamera, pose: CameraPose, look?: Vector3) {
  camera.position.copy(pose.eye);
  camera.quaternion.copy(pose.quaternion);
  camera.fov = pose.fov;
  camera.updateProjectionMatrix();
  camera.updateMatrixWorld();
  look?.copy(pose.target);
  return camera;
}

/** What answers a stand-in for the camera at any pose: its lens and shifted centre, always the same object. */
export function createProbe(camera: PerspectiveCamera) {
  const probe = camera.clone();
  return (pose: CameraPose) => applyPose(probe.copy(camera, false), pose);
}
