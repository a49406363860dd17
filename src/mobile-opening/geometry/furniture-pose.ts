import { type Box3, Matrix4, Quaternion, Vector3 } from "three";
import type { Triple } from "../../lib/numbers.ts";
import { UP } from "./axes.ts";

/** How a body sits or lies on a piece of furniture, and where a camera looks at it from. */
export interface FurniturePose {
  /** The root of a seated character, or the feet of a lying one. */
  position: Triple;
  /** Only for a lying body. */
  quaternion?: [x: number, y: number, z: number, w: number];
  headDirection?: Triple;
  yaw: number;
  target: Triple;
  cameraYaw: number;
  cameraDistance: number;
}

/** How far a seated character's root lies below the seat. */
export const SEATED_ROOT = 0.94;
export const CAMERA_DISTANCE = 2.8;

/**
 * The pose on a surface of known height: seated in the middle, facing the open side, or on the back
 * along the longer side with the head away from it.
 */
export function furniturePose(
  type: "sit" | "lie",
  bounds: Box3,
  surface: number,
  openPoint: Vector3,
  bodyHeight = 1.72,
): FurniturePose {
  const centre = bounds.getCenter(new Vector3());
  const size = bounds.getSize(new Vector3());
  const yaw = Math.atan2(openPoint.x - centre.x, openPoint.z - centre.z);
  const view = { yaw, cameraYaw: yaw, cameraDistance: CAMERA_DISTANCE };
  if (type !== "lie") {
    return {
      position: [centre.x, surface - SEATED_ROOT, centre.z],
      target: [centre.x, surface + 0.45, centre.z],
      ...view,
    };
  }
  const axis = size.x > size.z ? "x" : "z";
  const head = new Vector3();
  head[axis] = openPoint[axis] >= centre[axis] ? -1 : 1;
  const basis = new Matrix4().makeBasis(new Vector3().crossVectors(head, UP), head, UP);
  const body = new Vector3(centre.x, surface + 0.17, centre.z);
  return {
    position: body
      .clone()
      .addScaledVector(head, -bodyHeight / 2)
      .toArray(),
    quaternion: new Quaternion().setFromRotationMatrix(basis).toArray(),
    headDirection: head.toArray(),
    target: [body.x, body.y + 0.1, body.z],
    ...view,
  };
}
