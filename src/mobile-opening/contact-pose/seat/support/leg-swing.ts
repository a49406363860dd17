/** The way of the feet from where the resident stood to where they rest before a seat. */
import { MathUtils, Quaternion, Vector3 } from "three";
import { smooth } from "../../../body/pose-curves.ts";
import { UP } from "../../../body/standing.ts";
import type { ContactAnchor } from "../../anchors.ts";
import type { FootGoal } from "../../components.ts";
import { bySide, type FootGoals, type Legs } from "../legs.ts";

/** Metres at the middle of the way; the bulge is for each radian of it. */
const [LIFT, BULGE] = [0.045, 0.05];

export const facingOf = ({ quaternion, yaw }: ContactAnchor) =>
  quaternion ?? new Quaternion().setFromAxisAngle(UP, yaw);

/** Where the fit has put the feet; null for a seat that wasn't fitted. */
export function fittedFeet(anchor: ContactAnchor, legs: Legs): FootGoals | null {
  const feet = anchor.seatConstraint?.feet;
  if (!feet) return null;
  return bySide((side) => {
    const { position, worldQuaternion } = feet[side];
    const orientation = worldQuaternion
      ? new Quaternion().fromArray(worldQuaternion)
      : facingOf(anchor).clone().multiply(legs[side].flat);
    return { position: new Vector3(...position), orientation };
  });
}

function swungFoot(from: FootGoal, to: FootGoal, pivot: Vector3, progress: number): FootGoal {
  const [start, end] = [from, to].map(({ position }) => position.clone().sub(pivot).setY(0));
  const angle = Math.atan2(start.z * end.x - start.x * end.z, start.dot(end));
  const along = smooth(progress);
  const arch = Math.sin(Math.PI * along);
  const radius =
    MathUtils.lerp(start.length(), end.length(), along) + BULGE * Math.abs(angle) * arch;
  // The foot is off the floor before it has gone far.
  const rise = smooth(2.5 * progress);
  const height =
    MathUtils.lerp(from.position.y, to.position.y, rise) + LIFT * Math.sin(Math.PI * progress) ** 2;
  return {
    position: start
      .applyAxisAngle(UP, angle * along)
      .setLength(radius)
      .add(pivot)
      .setY(height),
    orientation: from.orientation.clone().slerp(to.orientation, along),
  };
}

/** They go in an arc about the seat, which leads them around its corner. */
export function swungFeet(
  from: FootGoals,
  to: FootGoals,
  anchor: ContactAnchor,
  progress: number,
): FootGoals {
  if (progress <= 0) return from;
  if (progress >= 1) return to;
  const pivot = anchor.position ?? anchor.approach;
  return bySide((side) => swungFoot(from[side], to[side], pivot, progress));
}
