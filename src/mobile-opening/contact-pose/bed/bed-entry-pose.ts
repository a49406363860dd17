// Not built yet: the pose on a bed's edge. No bed has one.
import type { Quaternion, Vector3 } from "three";
import type { ContactAnchor } from "../anchors.ts";
import type { TransitionPlan } from "../motion-frame.ts";

export const measureBedEntryPose = (
  _character: { height: number },
  _contact: { hip: Vector3; seatClearance: number },
  _anchor: ContactAnchor,
): { sitRoot: Vector3 } | null => null;

/** Without a support owner it begins nothing, so its duration can be read at any time. */
export const createBedTransition = (
  _character: { height: number },
  _contact: { hip: Vector3; seatClearance: number },
  _anchor: ContactAnchor,
  _entering: boolean,
  _options?: { standingQuaternion?: Quaternion },
): TransitionPlan | null => null;
