/** One try at seating a body on a flat seat. It leaves the actor in the pose that it tried. */
import { Quaternion, Vector3 } from "three";
import { SIDES, type Side } from "../../../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../../../lib/game/character/rig-space.ts";
import { clamp } from "../../../../../lib/numbers.ts";
import {
  inspectSeatLegFloor,
  MIXED_SEAT,
  naturalSeatLegOffset,
  PELVIS_SEAT,
  type SeatLoadMode,
} from "../../../../body/pose/presence-seat-load-mode.ts";
import { restoreBones } from "../../../../body/pose/saved-bones.ts";
import { SOLE_CONTACT } from "../../../../body/pose/sole-floor-report.ts";
import { evaluateSeatEnvelope } from "../../../../body/surfaces/seat-envelope.ts";
import { worldPoint } from "../../../../body/two-bone.ts";
import type { ContactAnchor, SeatConstraint } from "../../anchors.ts";
import {
  inspectPresenceSeatBearing,
  inspectPresenceSurfaceBearing,
} from "../bearing/presence-seat-bearing.ts";
import { SEATED_REGIONS, skinNear } from "../presence-seat-body-witness.ts";
import { floorUnder, SOLE_GAP } from "../presence-seat-foot-contact.ts";
import { solveSeatedLeg } from "../seat-leg-fit.ts";
import { LEG_SLACK } from "../support/double-support.ts";
import { facingOf, fittedFeet } from "../support/leg-swing.ts";
import { type SeatRelief, seatRelief } from "./seat-relief.ts";
import { AT_EDGE, poseSeatedBody, type SeatedRig } from "./seated-pose.ts";

export interface PlanarSpec {
  supportMode: SeatLoadMode;
  /** The hips come forward until the seat's edge is at most this share of a thigh ahead. */
  setback: number;
}

/** Feet that can stay on the floor do; in either mode the body sits as deep as it can. */
export const PLANAR_SPECS: readonly PlanarSpec[] = [
  ...[0.6, 0.45, 0.3].map((setback): PlanarSpec => ({ supportMode: MIXED_SEAT, setback })),
  ...[0.7, 0.55, 0.4, 0.3].map((setback): PlanarSpec => ({ supportMode: PELVIS_SEAT, setback })),
];

type FittedFoot = NonNullable<SeatConstraint["feet"]>[Side];
type Placed = ContactAnchor & { position: Vector3; surface: number };

/** Feet that would hang higher, as a share of the shin, can't stand while the body sits. */
const MAX_HANG = 0.3;
/** Where a body stands before the edge of a seat; a share of its height. */
const STANDING_ROOM = 0.15;
/** Metres by which the feet stand nearer than the legs could reach. */
const STANCE_SLACK = 0.02;
/** A hanging foot points down by up to this, in radians; its toes are a share of the height ahead. */
const [MAX_DROOP, TOE_REACH] = [0.4, 0.11];
/** Of what must be free around the bones, as shares of the height; less than the flesh on them. */
const RADII = { thigh: 0.03, shin: 0.022, trunk: 0.055, standing: 0.1 };

const ahead = (anchor: Placed, distance: number, across = 0) =>
  new Vector3(across, 0, distance).applyQuaternion(facingOf(anchor)).add(anchor.position);

function restingFoot(
  { legs, ankle, height }: SeatedRig,
  anchor: Placed,
  side: Side,
  mode: SeatLoadMode,
): FittedFoot | string {
  const { joints, upper, lower, sign, flat } = legs[side];
  const [hip, facing] = [worldPoint(joints[0]), facingOf(anchor)];
  const offset = new Vector3(
    ...naturalSeatLegOffset({ upper, lower, outward: sign * 0.045 * upper }),
  );
  const position = offset.applyQuaternion(facing).add(hip);
  const floor = floorUnder(anchor, position);
  if (floor === null) return "seat-leg-floor-missing";
  const standingY = floor + ankle[side] + SOLE_GAP;
  const hang = position.y - standingY;
  if (mode === MIXED_SEAT && hang > MAX_HANG * lower) return "seat-too-high-for-legs";
  if (!solveSeatedLeg({ hipY: hip.y, floorY: floor, upper, lower, ankle: ankle[side] }))
    return "seat-too-low-for-legs";
  if (mode === MIXED_SEAT || hang <= 0) {
    return {
      position: position.setY(standingY).toArray(),
      floor,
      loadBearing: mode === MIXED_SEAT,
    };
  }
  const droop = clamp(hang / (TOE_REACH * height), 0, MAX_DROOP);
  const tipped = new Quaternion().setFromAxisAngle(new Vector3(1, 0, 0), droop);
  const worldQuaternion = tipped.premultiply(facing).multiply(flat).toArray();
  return { position: position.toArray(), worldQuaternion, floor, loadBearing: false };
}

/** Feet stay where the resident stood, so those that bear need room to stand before the seat. */
function canStandBefore({ height }: SeatedRig, anchor: Placed, toEdge: number): boolean {
  const at = (share: number) =>
    ahead(anchor, toEdge + STANDING_ROOM * height).setY((anchor.floorY ?? 0) + share * height);
  return anchor.poseGeometry?.capsuleClear(at(0.2), at(0.85), RADII.standing * height) ?? false;
}

/**
 * How far before the seat's edge the feet may stand while the hips are on it; less than nothing, or no
 * number, where the seat is too high for that.
 */
function stanceBefore({ legs, ankle, height }: SeatedRig, { feet }: SeatConstraint): number {
  const reaches = SIDES.map((side) => {
    const { joints, upper, lower } = legs[side];
    const rise = worldPoint(joints[0]).y - feet![side].floor - ankle[side] - SOLE_GAP;
    return Math.sqrt((upper + lower - LEG_SLACK) ** 2 - rise ** 2);
  });
  return Math.min(...reaches) - AT_EDGE.hanging * height - STANCE_SLACK;
}

const reachesDesk = ({ height }: SeatedRig, anchor: Placed) =>
  [-1, 1].every((sign) => {
    const { x, z } = ahead(anchor, 0.14 * height, sign * 0.04 * height);
    return anchor.deskSurface?.sample(x, z);
  });

function isClearOfRoom(
  { legs, hips, height, character }: SeatedRig,
  { poseGeometry }: Placed,
): boolean {
  const isClear = (from: Vector3, to: Vector3, radius: number) =>
    poseGeometry?.capsuleClear(from, to, radius * height);
  const neck = worldPoint(character.bones.Neck ?? hips);
  return (
    Boolean(isClear(worldPoint(hips).lerp(neck, 0.3), neck, RADII.trunk)) &&
    SIDES.every((side) => {
      const [hip, knee, foot] = legs[side].joints.map((joint) => worldPoint(joint));
      return isClear(hip, knee, RADII.thigh) && isClear(knee, foot, RADII.shin);
    })
  );
}

/** Why the pose that the actor holds is no way to sit there, or null. */
function* poseFault(
  rig: SeatedRig,
  anchor: Placed,
  mode: SeatLoadMode,
): Generator<void, string | null> {
  const { character, feet } = rig;
  const soles = feet.inspect(anchor);
  if (mode === MIXED_SEAT) {
    const { reason } = inspectSeatLegFloor(soles);
    if (reason) return reason;
  } else if (!soles || SIDES.some((side) => soles[side].minGap < SOLE_CONTACT.least)) {
    return "seat-hanging-sole-under-floor";
  }
  yield;
  const { seatSurface, surface } = anchor;
  const bearing = inspectPresenceSurfaceBearing(character, seatSurface, surface);
  if (bearing.reason) return bearing.reason;
  if (bearing.restingSides.length < SIDES.length) return "seat-bears-only-thighs";
  if (mode === MIXED_SEAT) {
    yield;
    const { reason } = inspectPresenceSeatBearing(character, anchor);
    if (reason) return reason;
  }
  yield;
  if (!isClearOfRoom(rig, anchor)) return "seated-body-meets-room";
  for (const region of SEATED_REGIONS) {
    yield;
    const scan = evaluateSeatEnvelope(skinNear(character, seatSurface, [region]), seatSurface);
    if (scan.status === "invalid") return scan.reason;
    if (scan.intersectionCount) return `seated-skin-in-seat-${region}`;
  }
  return null;
}

function place(rig: SeatedRig, given: Placed, relief: SeatRelief, { setback }: PlanarSpec) {
  const forward = new Vector3(0, 0, 1).applyQuaternion(facingOf(given));
  const room = relief.toEdge(given.position, forward);
  const toEdge = Math.min(room, setback * rig.legs.Left.upper);
  const position = ahead(given, room - toEdge);
  return { anchor: { ...given, position, surface: relief.heightAt(position) }, toEdge };
}

/**
 * The fitted anchor, or the reason why there is none. It pauses between its costly tests, and must
 * find the actor as it left it.
 */
export function* fitPlanarSeat(
  rig: SeatedRig,
  given: ContactAnchor,
  id: string,
  spec: PlanarSpec,
): Generator<void, ContactAnchor | string> {
  const {
    character: { root },
    hip,
    clearance,
    legs,
    neutral,
  } = rig;
  const [relief, { position, surface }] = [seatRelief(given), given];
  if (!relief || !position || surface === undefined || !given.poseGeometry)
    return "missing-current-seated-body-context";
  const { anchor, toEdge } = place(rig, { ...given, position, surface }, relief, spec);
  const { supportMode } = spec;
  if (!Number.isFinite(anchor.surface)) return "seat-support-missing";
  if (supportMode === MIXED_SEAT && !canStandBefore(rig, anchor, toEdge))
    return "seat-front-blocked";
  if (id === "read" && anchor.deskSurface && !reachesDesk(rig, anchor))
    return "seat-too-far-from-desk";

  root.position.copy(anchor.position).setY(anchor.surface + clearance - hip.y);
  root.quaternion.copy(facingOf(anchor));
  restoreBones(root, neutral);
  updateWorld(root);
  const [Left, Right] = SIDES.map((side) => restingFoot(rig, anchor, side, supportMode));
  if (typeof Left === "string") return Left;
  if (typeof Right === "string") return Right;
  const fitted = { ...anchor, seatConstraint: { supportMode, feet: { Left, Right } } };
  const { lift, isReached } = poseSeatedBody(rig, fitted, relief, {
    seatedness: 1,
    goals: fittedFeet(fitted, legs)!,
  });
  const isHigh = supportMode === PELVIS_SEAT;
  const stanceReach = isHigh ? stanceBefore(rig, fitted.seatConstraint) : undefined;
  if (!isReached || (isHigh && !(stanceReach! >= STANDING_ROOM * rig.height)))
    return "seat-too-high-for-legs";
  const fault = yield* poseFault(rig, fitted, supportMode);
  const pelvisClearance = clearance + lift;
  return (
    fault ?? {
      ...fitted,
      seatConstraint: { ...fitted.seatConstraint, pelvisClearance, stanceReach },
    }
  );
}
