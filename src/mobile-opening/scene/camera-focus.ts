import { type Camera, Matrix4, Quaternion, Vector3, type Vector3Like } from "three";

export interface CameraFocus {
  /**
   * The point to look at. `target`, and `destination` when given, become the end of the transition,
   * so a subject that moves is followed.
   */
  targetAt(target: Vector3Like, mix: number, destination?: Vector3Like, result?: Vector3): Vector3;
  /** The camera's orientation for an eye and a point looked at; undefined when there is none. */
  quaternionAt(
    eye: Vector3Like,
    target: Vector3Like,
    mix: number,
    up?: Vector3Like,
    result?: Quaternion,
  ): Quaternion | undefined;
}

/** Squared length below which two points, or a direction, count as nothing. */
const NOTHING = 1e-8;

const final = new Vector3();
const current = new Vector3();
const basis = new Matrix4();
const end = new Quaternion();
const roll = new Quaternion();
const partOfRoll = new Quaternion();

function isDirection(vector: Vector3Like | undefined): vector is Vector3Like {
  if (!vector) return false;
  const { x, y, z } = vector;
  return x * x + y * y + z * z > NOTHING && Number.isFinite(x + y + z);
}

/**
 * Moves a camera's line of sight to a new eye and target on the caller's clock. The start pose is
 * carried along instead of being rebuilt from the world's up, so a line of sight that passes over the
 * top of a room doesn't spin the view.
 */
export function createCameraFocus(
  camera: Camera,
  target: Vector3Like,
  destinationEye: Vector3Like,
  finalUp?: Vector3Like,
): CameraFocus {
  const startDirection = camera.getWorldDirection(new Vector3());
  const startPose = camera.getWorldQuaternion(new Quaternion());
  const eye = camera.getWorldPosition(new Vector3());
  const depth = new Vector3().subVectors(target, eye).dot(startDirection);
  const startPoint = eye.addScaledVector(startDirection, Math.max(0.1, depth));
  const endEye = new Vector3().copy(destinationEye);
  const endTarget = new Vector3().copy(target);
  const endUp = new Vector3().copy(isDirection(finalUp) ? finalUp : camera.up).normalize();

  const endPose = () => end.setFromRotationMatrix(basis.lookAt(endEye, endTarget, endUp));

  /** The start pose after the shortest turn of its line of sight onto `direction`. */
  const carried = (direction: Vector3, result: Quaternion) =>
    result.setFromUnitVectors(startDirection, direction.normalize()).multiply(startPose);

  return {
    targetAt(next, mix, destination, result = new Vector3()) {
      endTarget.copy(next);
      if (destination) endEye.copy(destination);
      return result.lerpVectors(startPoint, endTarget, mix);
    },
    quaternionAt(from, to, mix, up = finalUp, result = new Quaternion()) {
      if (isDirection(up)) endUp.copy(up).normalize();
      if (final.subVectors(endTarget, endEye).lengthSq() < NOTHING) return;
      if (mix === 0) return result.copy(startPose);
      // A target behind the start view has no place on the screen to be carried from.
      if (depth <= 0) return result.copy(startPose).slerp(endPose(), mix);
      if (current.subVectors(to, from).lengthSq() < NOTHING) return;
      carried(final, roll).invert().multiply(endPose());
      return carried(current, result).multiply(partOfRoll.identity().slerp(roll, mix));
    },
  };
}
