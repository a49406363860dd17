import type { Quaternion, Vector3 } from "three";
import type { ResidentRoom, RoomWalker } from "../../room-model/resident-room.ts";

/** Lets a floor judge somebody who still sits or lies as if they stood where they will get up. */
export interface TraversalAdmissionReceipt {
  character: RoomWalker;
  room: ResidentRoom;
  point: Vector3;
  /** The upright heading there. */
  quaternion: Quaternion;
  /** Holds within the frame that issued it, at most. */
  current(): boolean;
}

const traversalAdmissions = new WeakMap<object, TraversalAdmissionReceipt>();

export function issueTraversalAdmission(receipt: TraversalAdmissionReceipt): object {
  const token = Object.freeze({});
  traversalAdmissions.set(token, receipt);
  return token;
}

/** Null for a token that is unknown, has expired, or is somebody else's. */
export function inspectLegacyTraversalAdmission(
  token: object | null | undefined,
  asker: { character?: RoomWalker | null; room: object; origin?: Vector3 | null },
): TraversalAdmissionReceipt | null {
  const receipt = token && traversalAdmissions.get(token);
  if (!receipt || receipt.character !== asker.character || receipt.room !== asker.room) return null;
  if (asker.origin && !asker.origin.equals(receipt.point)) return null;
  return receipt.current() ? receipt : null;
}
