import { MathUtils, Quaternion, Vector3 } from "three";
import { UP } from "../geometry/axes.ts";

export { UP };

/** A root stands this far above the surface that carries it; metres. */
export const STANDING_LIFT = 0.006;
/** Of a resident whose own isn't known; metres. */
export const DEFAULT_HEIGHT = 1.66;

export const isFinitePoint = (point: Vector3 | null | undefined): point is Vector3 =>
  point != null && Number.isFinite(point.x) && Number.isFinite(point.y) && Number.isFinite(point.z);

export const isFiniteRotation = (rotation: Quaternion | null | undefined): rotation is Quaternion =>
  rotation?.toArray().every(Number.isFinite) ?? false;

/** Seen from above. */
export const flatDistance = (a: Vector3, b: Vector3) => Math.hypot(a.x - b.x, a.z - b.z);

/** Yaw 0 faces +z. */
export const yawRotation = (yaw: number, out = new Quaternion()) => out.setFromAxisAngle(UP, yaw);

export const yawTowards = (from: Vector3, to: Vector3) => Math.atan2(to.x - from.x, to.z - from.z);

/** Where a body with this rotation faces. */
export function yawOf(rotation: Quaternion): number {
  const { x, z } = new Vector3(0, 0, 1).applyQuaternion(rotation);
  return Math.atan2(x, z);
}

/** The same heading, counted so that it lies within half a turn of another. */
export const unwoundYaw = (yaw: number, other: number) =>
  other + MathUtils.euclideanModulo(yaw - other + Math.PI, 2 * Math.PI) - Math.PI;

/** Of a body that faces this way. */
export const headingOf = ({ x, z }: Vector3) => yawRotation(Math.atan2(x, z));

/** 0 for the same rotation, where `angleTo` gives 4e-8. */
export const rotationGap = (a: Quaternion, b: Quaternion) => 1 - Math.abs(a.dot(b));
