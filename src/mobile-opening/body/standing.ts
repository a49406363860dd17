import type { Vector3 } from "three";

/** A root stands this far above the surface that carries it; metres. */
export const STANDING_LIFT = 0.006;
/** Of a resident whose own isn't known; metres. */
export const DEFAULT_HEIGHT = 1.66;

export const isFinitePoint = (point: Vector3 | null | undefined): point is Vector3 =>
  point != null && Number.isFinite(point.x) && Number.isFinite(point.y) && Number.isFinite(point.z);
