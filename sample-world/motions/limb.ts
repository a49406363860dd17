import { Matrix4, Quaternion, type Vector3 } from "three";
import { clamp } from "../../src/lib/numbers.ts";

/**
 * The directions of a limb's two bones when its end lies at `reach` from its root and its middle
 * joint points toward `pole`, and the axis of that joint. Out of reach, it points there.
 */
export function bendLimb(reach: Vector3, pole: Vector3, upperLength: number, lowerLength: number) {
  const distance = clamp(reach.length(), 0.05, (upperLength + lowerLength) * 0.9999);
  const along = reach.clone().normalize();
  const across = pole.clone().projectOnPlane(along).normalize();
  const toJoint = (distance ** 2 + upperLength ** 2 - lowerLength ** 2) / (2 * distance);
  const joint = along
    .clone()
    .multiplyScalar(toJoint)
    .addScaledVector(across, Math.sqrt(upperLength ** 2 - toJoint ** 2));
  return {
    hinge: across.clone().cross(along),
    lower: along.multiplyScalar(distance).sub(joint).normalize(),
    upper: joint.normalize(),
  };
}

/** The turn that takes the x and y axes to these, which stand at a right angle. */
export const turnOfAxes = (x: Vector3, y: Vector3): Quaternion =>
  new Quaternion().setFromRotationMatrix(new Matrix4().makeBasis(x, y, x.clone().cross(y)));
