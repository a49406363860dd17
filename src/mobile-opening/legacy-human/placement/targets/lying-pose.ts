import { Matrix4, Quaternion, type Vector3 } from "three";
import { UP } from "../../../body/standing.ts";
import type { BedFrame } from "../placement-types.ts";

/** From the root of a lying body, which is at its feet, to the middle of the bed; metres. */
export const FEET_TO_CENTRE = 0.83;
const ROOT_ABOVE_MATTRESS = 0.13;

export const headOf = ({ quaternion }: { quaternion: Quaternion }) =>
  UP.clone().applyQuaternion(quaternion);

/** A quarter turn from the head: the lying body's own x. */
export const acrossOf = (head: Vector3) => head.clone().cross(UP);

/** The root of a body that lies on its back around `centre`. */
export const lyingPose = (centre: Vector3, head: Vector3, surface: number) => ({
  position: centre
    .clone()
    .addScaledVector(head, -FEET_TO_CENTRE)
    .setY(surface + ROOT_ABOVE_MATTRESS),
  quaternion: new Quaternion().setFromRotationMatrix(
    new Matrix4().makeBasis(acrossOf(head), head, UP),
  ),
  surface,
});

/** Hands out copies. */
export const orientationFrame = ({ centre, forward, yaw }: BedFrame) => ({
  current: (): BedFrame => ({ centre: centre.clone(), forward: forward.clone(), yaw }),
});
