import { type Quaternion, Vector3 } from "three";

export const UP = new Vector3(0, 1, 0);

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
