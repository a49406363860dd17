import { type Object3D, Quaternion, Vector3 } from "three";
import {
  type ContactMeasurements,
  measurePresenceContact,
} from "../../../lib/game/character/character-contact.ts";
import { SIDES, type Side } from "../../../lib/game/character/character-rig.ts";
import {
  middleJoint,
  positionIn,
  updateWorld,
  worldRotation,
} from "../../../lib/game/character/rig-space.ts";
import type { MeasuredActor } from "../../../lib/game/character/skin-samples.ts";
import { clamp } from "../../../lib/numbers.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import { DEFAULT_HEIGHT } from "../standing.ts";
import { aim, type Limb, measureLimb, setWorldRotation, worldPoint } from "../two-bone.ts";

type Clearance = Partial<Pick<GeometryQueries, "capsuleClear">>;

/** Pins both feet to a floor height, and answers the largest gap left; metres. */
export type FootPlant = (
  floorY: number,
  geometry?: Clearance | null,
  offsets?: readonly Vector3[],
) => number;

/** A leg of the neutral pose, in the root's frame. */
export interface NeutralLeg extends Limb {
  side: Side;
  hipHeight: number;
  /** Where the foot bone is. */
  target: Vector3;
  /** On which side of the x axis the leg lies. */
  sign: number;
  footQ: Quaternion;
}

/** How far out a knee may point, for each part that it points forward. */
const KNEE_PLANES = [0, 0.25, 0.5, 0.85, 1.35];
const SLACK = 0.002;

export function measureLegs({ root, bones }: MeasuredActor): NeutralLeg[] {
  updateWorld(root);
  const toBody = worldRotation(root, new Quaternion()).invert();
  return SIDES.flatMap((side) => {
    const limb = measureLimb(bones, [`${side}UpLeg`, `${side}Leg`, `${side}Foot`]);
    if (!limb) return [];
    const [thigh, , foot] = limb.joints;
    const hip = positionIn(root, thigh);
    const sign = Math.sign(hip.x) || (side === "Left" ? 1 : -1);
    const footQ = worldRotation(foot, new Quaternion()).premultiply(toBody);
    return [{ ...limb, side, hipHeight: hip.y, target: positionIn(root, foot), sign, footQ }];
  });
}

function kneeIn(plane: number, leg: NeutralLeg, root: Object3D, goal: Vector3): Vector3 {
  const { upper, lower, sign } = leg;
  const hip = worldPoint(leg.joints[0]);
  const axis = goal.clone().sub(hip);
  const distance = clamp(axis.length(), Math.abs(upper - lower) + SLACK, upper + lower - SLACK);
  const pole = new Vector3(sign * KNEE_PLANES[plane], 0, 1);
  pole.applyQuaternion(worldRotation(root, new Quaternion())).projectOnPlane(axis.normalize());
  if (pole.lengthSq() < 1e-8) pole.set(0, 0, 1);
  return middleJoint(upper, lower, distance, axis, pole).add(hip);
}

export function createPresenceFootPlant(
  character: MeasuredActor,
  contact: Pick<ContactMeasurements, "feet"> = measurePresenceContact(character),
): FootPlant {
  const { root, height = DEFAULT_HEIGHT } = character;
  // Near an edge a knee stays in the plane that it has found, instead of flicking back and forth.
  const legs = measureLegs(character).map((leg) => ({ ...leg, plane: 0 }));

  function chooseKnee(leg: (typeof legs)[number], goal: Vector3, geometry?: Clearance | null) {
    const kneeAt = (plane: number) => kneeIn(plane, leg, root, goal);
    if (!geometry?.capsuleClear) return kneeAt(geometry ? leg.plane : 0);
    const { capsuleClear } = geometry;
    const hip = worldPoint(leg.joints[0]);
    const isClear = (knee: Vector3) =>
      capsuleClear(hip.clone().lerp(knee, 0.15), knee.clone().lerp(hip, 0.15), 0.04 * height) &&
      capsuleClear(knee.clone().lerp(goal, 0.15), goal.clone().lerp(knee, 0.3), 0.03 * height);
    if (!isClear(kneeAt(leg.plane))) {
      const clear = KNEE_PLANES.findIndex((_, plane) => isClear(kneeAt(plane)));
      if (clear >= 0) leg.plane = clear;
    }
    return kneeAt(leg.plane);
  }

  return (floorY, geometry, offsets) => {
    updateWorld(root);
    const gaps = legs.map((leg) => {
      const [thigh, shin, foot] = leg.joints;
      const goal = leg.target.clone().applyMatrix4(root.matrixWorld);
      goal.y = floorY + (contact.feet[leg.side]?.soleOffset ?? leg.target.y);
      if (offsets) goal.add(offsets[leg.side === "Left" ? 0 : 1]);
      aim(thigh, shin, chooseKnee(leg, goal, geometry).sub(worldPoint(thigh)));
      aim(shin, foot, goal.clone().sub(worldPoint(shin)));
      setWorldRotation(foot, worldRotation(root, new Quaternion()).multiply(leg.footQ));
      return worldPoint(foot).distanceTo(goal);
    });
    return Math.max(0, ...gaps);
  };
}
