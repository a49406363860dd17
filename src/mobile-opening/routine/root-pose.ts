import { type Object3D, Quaternion, type Vector3 } from "three";
import { UP } from "../body/standing.ts";
import type { RootPose } from "../planning/execution/execution-types.ts";

export function placeAt(node: Object3D, { position, quaternion, scale }: RootPose): void {
  node.position.copy(position);
  node.quaternion.copy(quaternion);
  node.scale.copy(scale);
}

/** 0 for the same rotation. Unlike `angleTo`, it has no noise there. */
export const rotationGap = (a: Quaternion, b: Quaternion) => 1 - Math.abs(a.dot(b));

export const yawRotation = (yaw: number) => new Quaternion().setFromAxisAngle(UP, yaw);

export const facing = (from: Vector3, to: Vector3) =>
  yawRotation(Math.atan2(to.x - from.x, to.z - from.z));

export const copyPoints = (points: readonly Vector3[]) => points.map((point) => point.clone());
