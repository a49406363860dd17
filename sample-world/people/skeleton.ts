/**
 * The skeleton of every sample person. At rest it stands in a T with the palms down and the thumbs
 * forward, and every bone has the figure's own axes, so a clip made for one person fits all.
 */
import type { Joint } from "../figures/rig.ts";

/** The name tells the runtime to turn bones about the body's axes. All others are humanoid names. */
export const PELVIS = "pelvis";

/** Each side's name and the sign of its x. */
export const SIDES = [
  ["Left", 1],
  ["Right", -1],
] as const;
export type Side = (typeof SIDES)[number][0];

/** Heights above the floor in metres, for a person of about 1.66 m. */
export const HEIGHTS = {
  ball: 0.02,
  ankle: 0.07,
  knee: 0.46,
  hip: 0.83,
  /** Hardly above the hip joints: the resident engine seats this bone 6 cm over a cushion. */
  pelvis: 0.84,
  shoulder: 1.232,
  neck: 1.31,
  head: 1.385,
} as const;

export const UPPER_ARM = 0.222;
export const FOREARM = 0.2;
/** From the wrist to the middle knuckle, a bone that moves no skin: it tells where the hand points. */
const PALM = 0.079;
/** From the middle plane to a leg's joints. */
export const LEG_X = 0.082;
/** How far the ball of the foot lies before the ankle, and the heel behind it. */
export const BALL_Z = 0.115;
export const HEEL_Z = -0.045;

/** People differ in the distance from the middle plane to the shoulder joint alone. */
export function bodySkeleton(shoulderX = 0.16): Joint[] {
  const { ball, ankle, knee, hip, pelvis, shoulder, neck, head } = HEIGHTS;
  const limbs = SIDES.flatMap(([side, sign]) => [
    ...chain("Spine2", [
      [`${side}Shoulder`, [sign * 0.04, shoulder + 0.02, 0]],
      [`${side}Arm`, [sign * shoulderX, shoulder, 0]],
      [`${side}ForeArm`, [sign * (shoulderX + UPPER_ARM), shoulder, 0]],
      [`${side}Hand`, [sign * (shoulderX + UPPER_ARM + FOREARM), shoulder, 0]],
      [`${side}HandMiddle1`, [sign * (shoulderX + UPPER_ARM + FOREARM + PALM), shoulder, 0]],
    ]),
    ...chain(PELVIS, [
      [`${side}UpLeg`, [sign * LEG_X, hip, 0]],
      [`${side}Leg`, [sign * LEG_X, knee, 0.01]],
      [`${side}Foot`, [sign * LEG_X, ankle, 0]],
      [`${side}ToeBase`, [sign * LEG_X, ball, BALL_Z]],
    ]),
  ]);
  const trunk = chain(undefined, [
    [PELVIS, [0, pelvis, 0]],
    ["Spine", [0, 0.96, 0]],
    ["Spine1", [0, 1.06, 0]],
    ["Spine2", [0, 1.16, 0]],
    ["Neck", [0, neck, -0.008]],
    ["Head", [0, head, -0.004]],
  ]);
  return [...trunk, ...limbs];
}

/** Bones that each hang from the one before. */
export function chain(parent: string | undefined, bones: [string, Joint["at"]][]): Joint[] {
  return bones.map(([name, at], index) => ({ name, at, parent: bones[index - 1]?.[0] ?? parent }));
}
