/** The legs as walking and standing know them. The root's parent must be at the world's origin. */
import { type Object3D, Quaternion, type Vector3 } from "three";
import { nodesOf, SIDES, type Side } from "../../../lib/game/character/character-rig.ts";
import { positionIn, updateWorld, worldRotation } from "../../../lib/game/character/rig-space.ts";
import type { MeasuredActor } from "../../../lib/game/character/skin-samples.ts";
import { locateSkin } from "../../body/pose/anatomical-sole.ts";
import { type SavedBones, saveBones } from "../../body/pose/saved-bones.ts";
import { type Limb, measureLimb, worldPoint } from "../../body/two-bone.ts";
import type { FootShapeRef } from "../../room-model/foot-shape-records.ts";
import type { FeetPort, FootGoal } from "../components.ts";
import { bySide, collectOriginalFootShapeRefs, soleFloorWitnesses } from "./foot-shape.ts";

export type LegSolver = Pick<FeetPort, "isCurrent" | "solveGoals" | "bedSoles" | "ownedBones">;
export type Footprints = Readonly<Record<Side, FootGoal>>;

/** A foot bone's world pose with the skin that it has there. */
export interface PosedFoot extends FootGoal {
  /** One point for each of the leg's `refs`. */
  skin: Vector3[];
  /** The part of it that bears weight. */
  shoe: Vector3[];
  witnesses: Vector3[];
}

export interface Leg extends Limb {
  refs: readonly FootShapeRef[];
  /** The bones below the foot. */
  toes: Object3D[];
  /** As the leg stood in the neutral pose: its ankle in the root's frame, its toes and its foot. */
  home: Vector3;
  flatToes: SavedBones;
  flatFoot: PosedFoot;
  /** The foot's rotation against the root when its sole lies flat. */
  flat: Quaternion;
}

export interface Legs extends Record<Side, Leg> {
  root: Object3D;
  hips: Object3D;
  feet: LegSolver;
}

const SHOE_WEIGHT = 0.65;

export const otherSide = (side: Side): Side => (side === "Left" ? "Right" : "Left");

export const lowestOf = (points: readonly Vector3[]) =>
  points.reduce((low, { y }) => Math.min(low, y), Infinity);

/** World matrices must be up to date, here and in `readFoot`. */
export const footPose = ({ joints }: Limb): FootGoal => ({
  position: worldPoint(joints[2]),
  orientation: worldRotation(joints[2], new Quaternion()),
});

export function readFoot(leg: Limb & Pick<Leg, "refs">): PosedFoot {
  const skin = locateSkin(leg.refs);
  const shoe = skin.filter((_, at) => leg.refs[at].footWeight >= SHOE_WEIGHT);
  return { ...footPose(leg), skin, shoe, witnesses: soleFloorWitnesses(shoe) };
}

function measure(character: MeasuredActor, feet: LegSolver): Legs | null {
  const { root, bones } = character;
  updateWorld(root);
  const allRefs = collectOriginalFootShapeRefs(character);
  const { Left, Right } = bySide((side): Leg | null => {
    const limb = measureLimb(bones, [`${side}UpLeg`, `${side}Leg`, `${side}Foot`]);
    const sole = feet.bedSoles[side];
    if (!limb || !sole?.refs.length) return null;
    const refs = allRefs[side];
    const flatFoot = readFoot({ ...limb, refs });
    if (!flatFoot.shoe.length) return null;
    const [foot, ...toes] = nodesOf(limb.joints[2]);
    const toBody = worldRotation(root, new Quaternion()).invert();
    const flat = sole.orientation ?? toBody.multiply(flatFoot.orientation);
    return {
      ...limb,
      refs,
      toes,
      home: positionIn(root, foot),
      flatToes: saveBones(toes),
      flatFoot,
      flat,
    };
  });
  return Left && Right && bones.Hips ? { root, hips: bones.Hips, feet, Left, Right } : null;
}

const measured = new WeakMap<LegSolver, Legs | null>();

/** The first call for a pair of feet must find the neutral pose. Null for a rig without whole legs. */
export function legsOf(character: MeasuredActor, feet: LegSolver | null | undefined): Legs | null {
  if (!feet) return null;
  if (!measured.has(feet)) measured.set(feet, measure(character, feet));
  return measured.get(feet) ?? null;
}

/** The most that a thigh or a shin differs from its measured length. */
export function legLengthError(legs: Legs): number {
  const errors = SIDES.flatMap((side) => {
    const { joints, upper, lower } = legs[side];
    const [hip, knee, ankle] = joints.map((joint) => worldPoint(joint));
    return [hip.distanceTo(knee) - upper, knee.distanceTo(ankle) - lower];
  });
  return Math.max(...errors.map(Math.abs));
}
