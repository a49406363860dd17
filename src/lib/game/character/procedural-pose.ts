/** The poses that an actor takes without a clip. Each is built from the neutral pose anew. */
import { Vector3 } from "three";
import type { Triple } from "../../numbers.ts";
import type { Character } from "./character.ts";
import { createEverydayMotion, everydayActions } from "./character-everyday.ts";
import { SIDES, type Side } from "./character-rig.ts";

/** Above these ground speeds, in m/s, a body walks and runs. */
export const WALK_SPEED = 0.1;
export const RUN_SPEED = 2.5;

type Turn = [bone: string, x: number, y?: number, z?: number];

interface Gesture {
  turns: Turn[];
  /** Where a bone's child shall lie, in the actor's frame; for both sides. */
  folds?: [bone: string, child: string, direction: Triple][];
  /** Points on the anatomy's reference body. */
  aims?: Partial<Record<Side, Triple>>;
}

const both = (bone: string, x: number): Turn[] => SIDES.map((side) => [side + bone, x]);

const mirrored = (bone: string, x: number, z: number): Turn[] => [
  [`Left${bone}`, x, 0, z],
  [`Right${bone}`, x, 0, -z],
];

const bothHands = (x: number, y: number, z: number): Gesture["aims"] => ({
  Left: [x, y, z],
  Right: [-x, y, z],
});

const waving = (t: number): Turn[] => [
  ["RightArm", 0, 0, -2.4],
  ["RightForeArm", 0, 0, 0.38 * Math.sin(7 * t) - 0.4],
];

function gestureOf(action: string, t: number): Gesture | undefined {
  switch (action) {
    case "wave":
      return { turns: waving(t), aims: { Right: [-0.45 + 0.1 * Math.sin(7 * t), 1.75, 0.05] } };
    case "cheer":
      return { turns: [...waving(t), ["LeftArm", 0, 0, 2.4]], aims: bothHands(0.48, 1.8, 0.08) };
    case "sit":
      return {
        turns: [...both("UpLeg", -1.55), ...both("Leg", 1.58), ...both("Arm", -0.7)],
        folds: [
          ["UpLeg", "Leg", [0, 0, 1]],
          ["Leg", "Foot", [0, -1, 0]],
          ["Foot", "ToeBase", [0, 0, 1]],
        ],
      };
    case "water":
    case "fertilize":
      return {
        turns: [
          ["Spine", 0.28],
          ["RightArm", -0.8, 0, -0.5],
          ["RightForeArm", -0.3, 0, -0.4],
        ],
        aims: { Right: [-0.3, 1, 0.55] },
      };
    case "heart":
    case "shy":
      return {
        turns: [
          ...mirrored("Arm", -0.75, 0.3),
          ...mirrored("ForeArm", -1, 0.6),
          ["Head", 0.08, 0.08 * Math.sin(3 * t)],
        ],
        aims: bothHands(0.1, 1.23, 0.32),
      };
    case "propose":
      return {
        turns: [
          ...both("UpLeg", -1.55),
          ...both("Leg", 2.55),
          ...both("Arm", -1),
          ...both("ForeArm", -0.7),
        ],
        folds: [
          ["UpLeg", "Leg", [0, -1, 0.08]],
          ["Leg", "Foot", [0, 0.06, -1]],
        ],
        aims: bothHands(0.09, 1.12, 0.5),
      };
    case "hug":
      return {
        turns: [...mirrored("Arm", -1.4, 0.3), ...both("ForeArm", -0.5)],
        aims: bothHands(0.32, 1.18, 0.5),
      };
    case "highfive":
      return {
        turns: [
          ["RightArm", -1.1, 0, -1.3],
          ["RightForeArm", -0.3],
        ],
        aims: { Right: [-0.25, 1.65, 0.4] },
      };
    default:
      return undefined;
  }
}

function applyGesture(actor: Character, { turns, folds = [], aims = {} }: Gesture): void {
  for (const turn of turns) actor.rotate(...turn);
  for (const side of SIDES) {
    for (const [bone, child, direction] of folds) {
      const inWorld = new Vector3(...direction).applyQuaternion(actor.root.quaternion);
      actor.alignBone(side + bone, side + child, inWorld);
    }
  }
  for (const side of SIDES) {
    const aim = aims[side];
    if (aim) actor.reach(side, actor.root.localToWorld(actor.anatomy.target(...aim)));
  }
}

/** Breathing at rest, and the whole walk of a model without locomotion clips. */
function swing(actor: Character, t: number, speed: number): void {
  const pace = speed > RUN_SPEED ? 12 : speed > WALK_SPEED ? 7 : 1.5;
  const stride = Math.sin(t * pace) * Math.min(speed / 3, 1);
  actor.rotate("LeftUpLeg", 0.62 * stride);
  actor.rotate("RightUpLeg", -0.62 * stride);
  actor.rotate("LeftLeg", 0.75 * Math.max(0, -stride));
  actor.rotate("RightLeg", 0.75 * Math.max(0, stride));
  actor.rotate("LeftArm", -0.45 * stride);
  actor.rotate("RightArm", 0.45 * stride);
  actor.rotate("Spine", 0.012 * Math.sin(1.8 * t));
}

export function poseAirborne(actor: Character, rising: boolean): void {
  const legs = [...both("UpLeg", rising ? -0.45 : -0.15), ...both("Leg", rising ? 0.7 : 0.35)];
  applyGesture(actor, { turns: [...legs, ...mirrored("Arm", -0.55, 0.25)] });
}

/** `t` drives the oscillations; `gestureTime` counts from the action's start. */
export function poseAction(
  actor: Character,
  action: string,
  t: number,
  speed: number,
  gestureTime: number,
): void {
  swing(actor, t, speed);
  const gesture = gestureOf(action, t);
  if (gesture) applyGesture(actor, gesture);
  if (!everydayActions.some(({ id }) => id === action)) return;
  actor.everyday ??= createEverydayMotion(actor);
  actor.everyday(action, gestureTime);
}
