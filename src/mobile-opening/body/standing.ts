import { Quaternion, type Vector3 } from "three";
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

/** Of a body that faces this way. */
export const headingOf = ({ x, z }: Vector3) => yawRotation(Math.atan2(x, z));

/** 0 for the same rotation, where `angleTo` gives 4e-8. */
export const rotationGap = (a: Quaternion, b: Quaternion) => 1 - Math.abs(a.dot(b));
