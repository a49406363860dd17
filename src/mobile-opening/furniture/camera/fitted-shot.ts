import { MathUtils, Vector3 } from "three";
import { lookingAt } from "./camera-pose.ts";

export interface FittedShot {
  eye: Vector3;
  target: Vector3;
  fov: number;
  subjectPoints: readonly Vector3[];
}

/** The shares of the view's width and height that a subject fills; the panel needs the bottom. */
const FILL = { x: 0.88, y: 0.7 };
const MIN_DISTANCE = 0.45;

/** The closest view of the points from a side, `yaw` from +z to +x, and `rise` radians above level. */
export function fitShot(
  subjectPoints: readonly Vector3[],
  target: Vector3,
  { yaw, rise, aspect }: { yaw: number; rise: number; aspect: number },
): FittedShot {
  // An upright phone is narrow: with the usual lens the eye would stand far outside the room.
  const fov = aspect < 1 ? 52 : 42;
  const tangent = Math.tan(MathUtils.degToRad(fov / 2));
  const direction = new Vector3().setFromSphericalCoords(1, Math.PI / 2 - rise, yaw);
  const toView = lookingAt(direction, new Vector3()).invert();
  const distances = subjectPoints.map((point) => {
    const { x, y, z } = point.clone().sub(target).applyQuaternion(toView);
    return z + Math.max(Math.abs(x) / (aspect * FILL.x), Math.abs(y) / FILL.y) / tangent;
  });
  const eye = direction.multiplyScalar(Math.max(MIN_DISTANCE, ...distances)).add(target);
  return { eye, target: target.clone(), fov, subjectPoints };
}
