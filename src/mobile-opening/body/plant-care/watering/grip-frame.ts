/** How the can is held so that its water comes down on one spot. */
import { MathUtils, Quaternion, Vector3 } from "three";
import { smooth } from "../../pose-curves.ts";
import { UP } from "../care-body.ts";
import type { PlantCareProfile } from "../care-surface.ts";
import { wateringPropContacts } from "./presence-watering-prop.ts";
import { fallTime, type Jet } from "./stream-trace.ts";

export interface Aim {
  /** Where the resident stands, and the middle of the pot that it faces. */
  station: Vector3;
  pot: Vector3;
  /** Where the water is to land. */
  spot: Vector3;
  profile: PlantCareProfile;
  height: number;
}

export interface GripFrame {
  grip: Vector3;
  rotation: Quaternion;
}

const CAN = wateringPropContacts();
const SPOUT = CAN.nozzle.clone().sub(CAN.grip);
const TIPPING = new Vector3(0, 0, 1);
/** Metres a second. */
const STREAM_SPEED = 0.5;
/** A level can hangs no lower than this share of the body's height, and this far above the soil. */
const CARRIED = { share: 0.5, aboveSoil: 0.16 };

/**
 * The can tips about its rose, which stays over the spot from level (`pour` 0) to full pour (1). The
 * hand stays beside the body, so a near pot is poured into from the side.
 */
export function gripFrame({ station, pot, spot, profile, height }: Aim, pour: number): GripFrame {
  const spoutAt = (amount: number) => SPOUT.clone().applyAxisAngle(TIPPING, profile.tilt * amount);
  const drop = profile.pourHeight;
  const jet = CAN.direction.clone().applyAxisAngle(TIPPING, profile.tilt).setLength(STREAM_SPEED);
  const distance = -spoutAt(pour).x - jet.x * fallTime(jet.y, drop);

  const forward = pot.clone().sub(station).setY(0).normalize();
  const aside = profile.handAside + spot.clone().sub(station).dot(UP.clone().cross(forward));
  const inwards = Math.asin(MathUtils.clamp(aside / distance, 0, 0.9));
  const heading = Math.atan2(forward.x, forward.z) + inwards;

  const carried = Math.max(station.y + CARRIED.share * height, spot.y + CARRIED.aboveSoil);
  const y = MathUtils.lerp(carried, spot.y + drop - spoutAt(1).y, pour);
  const grip = new Vector3(Math.sin(heading), 0, Math.cos(heading)).multiplyScalar(-distance);
  const rotation = new Quaternion()
    .setFromAxisAngle(UP, heading + Math.PI / 2)
    .multiply(new Quaternion().setFromAxisAngle(TIPPING, profile.tilt * pour));
  return { grip: grip.add(spot).setY(y), rotation };
}

/** Where the can's own origin lies. */
export const canOrigin = ({ grip, rotation }: GripFrame) =>
  grip.clone().sub(CAN.grip.clone().applyQuaternion(rotation));

export const jetOf = ({ grip, rotation }: GripFrame): Jet => ({
  origin: SPOUT.clone().applyQuaternion(rotation).add(grip),
  velocity: CAN.direction.clone().applyQuaternion(rotation).multiplyScalar(STREAM_SPEED),
});

/** The water comes when the can is three quarters tipped. */
export const flowOf = (pour: number) => smooth((pour - 0.75) / 0.25);
