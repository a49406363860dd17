// Not built yet: the pose on a bed's edge. No bed has one.
import type { Vector3 } from "three";
import type { ContactAnchor } from "../anchors.ts";

export const measureBedEntryPose = (
  _character: { height: number },
  _contact: { hip: Vector3; seatClearance: number },
  _anchor: ContactAnchor,
): { sitRoot: Vector3 } | null => null;
