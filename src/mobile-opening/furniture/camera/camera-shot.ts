import { type Box3, Vector3 } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import { isRoomPoint } from "../world/room-proofs.ts";

export type ShotPoint = Triple | Vector3;

/** Where a camera is to go; world metres. Eye and target each have several names. */
export interface CameraShot {
  camera?: ShotPoint;
  eye?: ShotPoint;
  position?: ShotPoint;
  target?: ShotPoint;
  look?: ShotPoint;
  /** Vertical, in degrees. */
  fov?: number;
  /** At most 16 points that must stay in frame. */
  subjectPoints?: readonly ShotPoint[];
  /** The target lies beside the subject on purpose, and the idle sway keeps aiming at it. */
  offCenter?: boolean;
}

/** A new vector, or nothing for what can't be a place in a room. */
export function validPoint(value: unknown): Vector3 | undefined {
  const triple = value instanceof Vector3 ? value.toArray() : value;
  return isRoomPoint(triple) ? new Vector3(...triple) : undefined;
}

export const isValidBox = (box: Box3 | undefined): box is Box3 =>
  Boolean(box && validPoint(box.min) && validPoint(box.max)) &&
  (["x", "y", "z"] as const).every((axis) => box!.min[axis] < box!.max[axis]);

export const isValidFov = (fov: number) => fov >= 10 && fov <= 120;

export const shotEye = (shot: CameraShot) => validPoint(shot.camera ?? shot.eye ?? shot.position);
export const shotTarget = (shot: CameraShot) => validPoint(shot.target ?? shot.look);
