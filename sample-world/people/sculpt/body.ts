/** The body that clothes are cut to, and the way everything on it follows the bones. */
import {
  blend,
  cone,
  ease,
  ellipsoid,
  type Field,
  length,
  mirrored,
  mix,
  softMin,
  tube,
} from "../../figures/fields.ts";
import { type Pose, turn } from "../../figures/rig.ts";
import { flowingSkin, type Handover, type Skin } from "../../figures/skin.ts";
import { BALL_Z, FOREARM, HEIGHTS, PELVIS, SIDES, UPPER_ARM } from "../skeleton.ts";

/** Metres from the middle plane, unless said otherwise. */
export interface Build {
  shoulder: number;
  chest: number;
  waist: number;
  hip: number;
  /** Half the trunk's depth. */
  depth: number;
  /** How far belly and bust stand out in front. */
  belly: number;
  bust: number;
  /** Thickness of the limbs; 1 is slim. */
  limbs: number;
}

export interface Body {
  build: Build;
  /** The bare trunk. It goes on below the hips without end: each garment cuts it off. */
  trunk: Field;
  /** The same without a waist, as loose cloth hangs. */
  looseTrunk: Field;
  /** Both bare arms down to the wrists. */
  arms: Field;
  /** Puts a field onto both arms. Its x runs from the shoulder joint to the hand, its y up. */
  onArms(field: Field): Field;
  /** From 0 on the trunk to 1 on the arms. */
  armShare: Field;
  /** One rule for skin and every garment, so that no layer passes through another. */
  handovers: Handover[];
  skin: Skin;
}

export const WRIST = UPPER_ARM + FOREARM;
export const SCULPTED_POSE: Pose = {
  turns: { LeftArm: turn(0, 0, -45), RightArm: turn(0, 0, 45) },
};

export function createBody(build: Build): Body {
  const onArms = (field: Field): Field => {
    return (x, y, z) => {
      const [out, up] = [Math.abs(x) - build.shoulder, y - HEIGHTS.shoulder];
      return field((out - up) * Math.SQRT1_2, (out + up) * Math.SQRT1_2, z);
    };
  };
  const trunk = trunkOf(build);
  const looseTrunk = trunkOf({ ...build, waist: Math.max(build.waist, 0.92 * build.hip) });
  const arms = onArms(bareArm(build.limbs));
  const along = onArms((x) => x);
  const armShare: Field = (x, y, z) => {
    const nearerToArm = ease(-0.06, 0.042, trunk(x, y, z) - arms(x, y, z));
    return nearerToArm * ease(build.shoulder - 0.085, build.shoulder - 0.015, Math.abs(x));
  };
  const handovers = [...legHandovers(armShare), ...upperHandovers(armShare, along)];
  const skin = flowingSkin(PELVIS, handovers);
  return { build, trunk, looseTrunk, arms, onArms, armShare, handovers, skin };
}

/** Trunk and arms as one shape: filled in over the shoulders, but not under them. */
export function joinArms(trunk: Field, arms: Field): Field {
  return (x, y, z) => softMin(trunk(x, y, z), arms(x, y, z), mix(0.018, 0.03, ease(1.15, 1.24, y)));
}

function trunkOf({ shoulder, chest, waist, hip, depth, belly, bust }: Build): Field {
  const column: Field = (x, y, z) => {
    const width = mix(mix(hip, waist, ease(0.83, 1.03, y)), chest, ease(1.02, 1.17, y));
    const paunch = belly * ease(0.76, 0.97, y) * ease(1.22, 0.97, y);
    const deep = depth * mix(1.04, 0.95, ease(0.85, 1.03, y)) + paunch / 2;
    const dome = Math.max(0, y - 1.14) / 0.165;
    return (length(x / width, dome, (z - paunch / 2) / deep) - 1) * 0.105;
  };
  const yoke = mirrored(cone([0, 1.272, -0.01, 0.042], [shoulder - 0.035, 1.226, -0.002, 0.038]));
  const breast = ellipsoid([0, 1.13, depth + bust - 0.072], [0.74 * chest, 0.058, 0.062]);
  return blend(0.03, column, yoke, ...(bust > 0 ? [breast] : []));
}

/** The arm starts a little under its joint, so that a raised one doesn't sag at the armpit. */
function bareArm(limbs: number): Field {
  return tube([
    [0.01, -0.008, 0, 0.037 * limbs],
    [0.1, -0.002, 0, 0.037 * limbs],
    [UPPER_ARM, 0, 0, 0.031 * limbs],
    [UPPER_ARM + 0.07, 0, 0, 0.031 * limbs],
    [WRIST, 0, 0, 0.0205],
  ]);
}

function legHandovers(armShare: Field): Handover[] {
  // The fold lies high in front; behind, the seat stays with the pelvis and keeps its roundness.
  const thighs: Field = (x, y, z) => {
    const front = ease(-0.08, 0.06, z);
    const share = ease(mix(0.88, 0.91, front), mix(0.7, 0.77, front), y);
    return share && share * (1 - armShare(x, y, z));
  };
  const left: Field = (x, y, z) =>
    thighs(x, y, z) * ease(-1, 1, x / mix(0.004, 0.045, ease(0.67, 0.77, y)));
  const right: Field = (x, y, z) => left(-x, y, z) / (1 - left(x, y, z));
  const shin: Field = (_x, y, z) => {
    const half = mix(0.045, 0.09, ease(0.03, -0.05, z));
    return ease(HEIGHTS.knee + half, HEIGHTS.knee - half, y);
  };
  return SIDES.flatMap(([side, sign]): Handover[] => [
    [PELVIS, `${side}UpLeg`, sign > 0 ? left : right],
    [`${side}UpLeg`, `${side}Leg`, shin],
    [`${side}Leg`, `${side}Foot`, (_x, y, z) => ease(0.125, 0.08, y - Math.max(0, z - 0.03))],
    [`${side}Foot`, `${side}ToeBase`, (_x, _y, z) => ease(BALL_Z - 0.03, BALL_Z + 0.02, z)],
  ]);
}

function upperHandovers(armShare: Field, along: Field): Handover[] {
  const above = (low: number, high: number): Field => {
    return (x, y, z) => (y >= high ? 1 : mix(ease(low, high, y), 1, armShare(x, y, z)));
  };
  const beyond = (joint: number, half: number): Field => {
    return (x, y, z) => ease(joint - half, joint + half, along(x, y, z));
  };
  const collarbone: Field = (x, y, z) =>
    x > 0 ? Math.max(armShare(x, y, z), ease(0.04, 0.14, x) * ease(1.12, 1.23, y)) : 0;
  return [
    [PELVIS, "Spine", above(0.9, 1.02)],
    ["Spine", "Spine1", above(1, 1.12)],
    ["Spine1", "Spine2", above(1.09, 1.22)],
    ...SIDES.flatMap(([side, sign]): Handover[] => [
      ["Spine2", `${side}Shoulder`, (x, y, z) => collarbone(sign * x, y, z)],
      [`${side}Shoulder`, `${side}Arm`, armShare],
      [`${side}Arm`, `${side}ForeArm`, beyond(UPPER_ARM, 0.045)],
      [`${side}ForeArm`, `${side}Hand`, beyond(WRIST + 0.003, 0.022)],
    ]),
  ];
}
