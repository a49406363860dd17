/**
 * Where an animal's joints lie. All animals are sculpted and posed about 1 high, and brought to
 * their height in metres only when their files are written.
 */
import type { Knot } from "../figures/fields.ts";
import type { Joint, Point } from "../figures/rig.ts";

export interface Build {
  species: "cat" | "dog";
  /** Height of the spine, and half the way from the hips to the shoulders. */
  spine: number;
  halfLength: number;
  /** Radii of the chest, the waist and a shin. */
  chest: number;
  waist: number;
  limb: number;
  /** The head's radius, and how far its middle lies above the spine. */
  head: number;
  neck: number;
  /** From here to `eyes` in head radii. */
  cheeks: number;
  muzzle: { reach: number; girth: number; jowls: number };
  ears: { kind: "pricked" | "hanging" | "folded"; length: number; width: number };
  eyes: number;
  /** Six places from the tail's root: up, back, and the radius there. */
  tail: readonly (readonly [up: number, back: number, radius: number])[];
  /** From 0 for a smooth coat to 1 for tufts on cheeks, chest, legs and tail. */
  fluff: number;
  collar?: string;
}

export const PAWS = ["fl", "fr", "bl", "br"] as const;
/** Front or back, left or right. */
export type Paw = (typeof PAWS)[number];

export interface Leg {
  paw: Paw;
  front: boolean;
  /** 1 on the left, -1 on the right. */
  side: number;
  /** Shoulder or hip, elbow or knee, wrist or hock, and the ball of the paw. */
  bones: [string, string, string, string];
  joints: [Point, Point, Point, Point];
}

export interface Anatomy extends Build {
  legs: Leg[];
  /** The middle of the head. */
  skull: Point;
  neckRoot: Point;
  tailKnots: Knot[];
  skeleton: Joint[];
  /** A place given in head radii from the middle of the head. */
  onHead(point: Point): Point;
}

export const tailBone = (index: number) => `tail_${index}`;

function leg({ spine, halfLength, chest, limb }: Build, paw: Paw): Leg {
  const [front, side] = [paw[0] === "f", paw[1] === "l" ? 1 : -1];
  const at = (y: number, z: number): Point => [
    side * chest * (front ? 0.58 : 0.64),
    y,
    z + (front ? halfLength : -halfLength),
  ];
  const joints: Leg["joints"] = front
    ? [
        at(0.95 * spine, 0),
        at(0.56 * spine, -0.07 * spine),
        at(0.22 * spine, -0.01 * spine),
        at(0.7 * limb, 0),
      ]
    : [
        at(spine, 0),
        at(0.62 * spine, 0.12 * spine),
        at(0.31 * spine, -0.13 * spine),
        at(0.7 * limb, -0.07 * spine),
      ];
  const bones: Leg["bones"] = [`upper_${paw}`, `lower_${paw}`, `ankle_${paw}`, `foot_${paw}`];
  return { paw, front, side, bones, joints };
}

export function anatomyOf(build: Build): Anatomy {
  const { spine, halfLength, chest, waist, head } = build;
  const skull: Point = [0, spine + build.neck, halfLength + 0.8 * chest];
  const onHead = ([x, y, z]: Point): Point => [head * x, skull[1] + head * y, skull[2] + head * z];
  const neckRoot: Point = [0, spine + 0.15 * chest, halfLength];
  const legs = PAWS.map((paw) => leg(build, paw));
  const tailKnots = build.tail.map(
    ([up, back, radius]): Knot => [
      0,
      spine + 0.55 * waist + up,
      -halfLength - 0.55 * waist - back,
      radius,
    ],
  );
  const skeleton: Joint[] = [
    // The actor pins the first bone while it turns or jumps, so the body moves below it.
    { name: "root", at: [0, 0, 0] },
    { name: "hips", parent: "root", at: [0, spine, -halfLength] },
    { name: "spine", parent: "hips", at: [0, spine, 0] },
    { name: "chest", parent: "spine", at: [0, spine, halfLength] },
    { name: "neck", parent: "chest", at: neckRoot },
    { name: "head", parent: "neck", at: onHead([0, -0.3, -0.2]) },
    { name: "jaw", parent: "head", at: onHead([0, -0.42, 0.1]) },
    { name: "tongue", parent: "jaw", at: onHead([0, -0.45, build.muzzle.reach - 0.3]) },
    { name: "lids", parent: "head", at: skull },
    { name: "ear_l", parent: "head", at: onHead([0.58, 0.62, 0]) },
    { name: "ear_r", parent: "head", at: onHead([-0.58, 0.62, 0]) },
    ...tailKnots.slice(0, -1).map(([x, y, z], index): Joint => {
      return {
        name: tailBone(index),
        parent: index > 0 ? tailBone(index - 1) : "hips",
        at: [x, y, z],
      };
    }),
    ...legs.flatMap(({ bones, joints, front }) =>
      bones.map((name, index) => ({
        name,
        parent: bones[index - 1] ?? (front ? "chest" : "hips"),
        at: joints[index]!,
      })),
    ),
  ];
  return { ...build, legs, skull, neckRoot, tailKnots, skeleton, onHead };
}
