import { type Bone, Quaternion, type Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { SIDES, type Side } from "../../../lib/game/character/character-rig.ts";
import { positionIn, updateWorld, worldRotation } from "../../../lib/game/character/rig-space.ts";

/** A leg of the neutral pose, in the root's frame; metres. */
export interface Leg {
  side: Side;
  /** Thigh, shin and foot. */
  bones: readonly [Bone, Bone, Bone];
  hip: Vector3;
  upper: number;
  lower: number;
  /** Height of the foot bone. */
  ankle: number;
  /** From the foot bone to the toe bone. */
  toeOffset: Vector3 | null;
  sign: number;
  footQ: Quaternion;
}

export interface BodyMeasures {
  legs: readonly Leg[];
  signs: Readonly<Record<Side, number>>;
  hipHeight: number;
  /** How far above a seat the hips rest. */
  seatClearance: number;
}

const USUAL_SIGNS = { Left: 1, Right: -1 };

function measureLeg({ root, bones }: Character, side: Side): Leg | null {
  const [thigh, shin, foot, toe] = ["UpLeg", "Leg", "Foot", "ToeBase"].map((k) => bones[side + k]);
  if (!thigh || !shin || !foot) return null;
  const [hip, knee, ankle] = [thigh, shin, foot].map((bone) => positionIn(root, bone));
  const toBody = worldRotation(root, new Quaternion()).invert();
  return {
    side,
    bones: [thigh, shin, foot],
    hip,
    upper: hip.distanceTo(knee),
    lower: knee.distanceTo(ankle),
    ankle: Math.max(0.025, ankle.y),
    toeOffset: toe ? positionIn(root, toe).sub(ankle) : null,
    sign: Math.sign(hip.x) || USUAL_SIGNS[side],
    footQ: worldRotation(foot, new Quaternion()).premultiply(toBody),
  };
}

/** The actor must still be in its neutral pose. */
export function measureBody(character: Character): BodyMeasures {
  const { root, bones, height } = character;
  updateWorld(root);
  const legs = SIDES.flatMap((side) => measureLeg(character, side) ?? []);
  const signs = { ...USUAL_SIGNS };
  for (const { side, sign } of legs) signs[side] = sign;
  const hipHeight = bones.Hips ? positionIn(root, bones.Hips).y : 0.55 * height;
  return { legs, signs, hipHeight, seatClearance: 0.035 * height };
}

export const seatedRootY = ({ seatClearance, hipHeight }: BodyMeasures, surface: number) =>
  surface + seatClearance - hipHeight;
