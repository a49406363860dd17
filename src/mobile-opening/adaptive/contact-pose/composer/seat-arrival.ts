/** Where the root ends on furniture, and the plain seated legs. */
import { Quaternion, Vector3 } from "three";
import { updateWorld, worldRotation } from "../../../../lib/game/character/rig-space.ts";
import { finiteOr } from "../../../../lib/numbers.ts";
import { STANDING_LIFT } from "../../../body/standing.ts";
import { aim, setWorldRotation, worldPoint } from "../../../body/two-bone.ts";
import { type ContactAnchor, seatLike } from "../anchors.ts";
import { solveSeatedLeg } from "../seat/seat-leg-fit.ts";
import type { MotionState } from "./motion-state.ts";

export function targetPosition(state: MotionState, anchor: ContactAnchor, id: string): Vector3 {
  const { body, parts, live } = state;
  const { surface = Number.NaN, approach } = anchor;
  if (id === "plant" && anchor.plantContact && anchor.entry?.role === "standing") {
    return approach.clone();
  }
  const target = (anchor.position ?? approach).clone();
  if (seatLike(id, anchor)) {
    target.y =
      surface + (anchor.seatConstraint?.pelvisClearance ?? body.clearance) - body.hipHeight;
    live.lastSeat = anchor;
  }
  if (id === "sleep" && Number.isFinite(surface)) target.y = surface + parts.contact.backClearance;
  return target;
}

/** Bends the legs for a seat that the body wasn't fitted to. */
export function seated({ character, body, parts }: MotionState, anchor: ContactAnchor, weight = 1) {
  if (anchor.seatConstraint && parts.seatBody) return;
  const floorY = finiteOr(anchor.floorY, (anchor.approach?.y ?? 0) - STANDING_LIFT);
  updateWorld(character.root);
  const facing = worldRotation(character.root, new Quaternion());
  const direction = (x: number, y: number, z: number) =>
    new Vector3(x, y, z).applyQuaternion(facing);
  for (const { joints, upper, lower, ankle, sign, footQ } of body.legs) {
    const [thigh, shin, foot] = joints;
    const lateral = 0.045 * sign * upper;
    const fit = solveSeatedLeg({ hipY: worldPoint(thigh).y, floorY, upper, lower, ankle, lateral });
    if (!fit) continue;
    const kept = joints.map(({ quaternion }) => quaternion.clone());
    aim(thigh, shin, direction(fit.lateral, fit.kneeRise, fit.kneeForward));
    aim(shin, foot, direction(0, -fit.shinDrop, fit.shinForward));
    setWorldRotation(foot, facing.clone().multiply(footQ));
    if (weight >= 1) continue;
    for (const [at, bone] of joints.entries()) bone.quaternion.slerp(kept[at], 1 - weight);
    thigh.updateMatrixWorld(true);
  }
}
