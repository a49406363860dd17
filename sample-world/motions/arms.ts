/** Arm poses by name, and arms that swing from one to the next in arcs. */
import { MathUtils, Quaternion, Vector3 } from "three";
import { type Point, turn } from "../figures/rig.ts";
import { bodySkeleton, FOREARM, UPPER_ARM } from "../people/skeleton.ts";
import { type Curve, curveThrough, followed, type Timing } from "./curves.ts";
import { bendLimb, turnOfAxes } from "./limb.ts";
import { type Key, lookUp, readWords } from "./notation.ts";

/** Where an elbow points. */
const BACK: Point = [0.25, -0.1, -1];
const DOWN: Point = [0.3, -1, -0.1];
const OUT: Point = [1, -0.15, -0.15];
const LOW: Point = [0.8, -1, -0.2];
const AHEAD: Point = [0.7, -0.6, 0.6];

/**
 * A left arm on an upright body: the wrist in centimetres from between the feet, then degrees that
 * the palm is turned as from up to down, and that the hand is bent back.
 */
type ArmPose = [x: number, y: number, z: number, elbow: Point, roll?: number, flex?: number];

const POSES: Record<string, ArmPose> = {
  down: [24, 82.3, 4, BACK],
  loose: [29, 85, 8, BACK, 15, -8],
  behind: [27, 88, -20, BACK, 0, -10],
  swing: [21, 98, 30, DOWN, 0, -10],
  ready: [23, 105, 23, BACK, 10],
  jog: [14, 120, 27, DOWN],
  pull: [25, 101, 3, BACK, -60],
  hip: [20, 96, 3, OUT, 70, 35],
  low: [46, 94, 6, BACK, 0, 10],
  flipper: [31, 84, 1, BACK, 0, 70],
  fin: [44, 92, 1, BACK, 0, 55],
  side: [59, 124, 7, BACK],
  wall: [58, 126, 8, BACK, 0, 70],
  droop: [54, 116, 8, [0, 0.6, -1], 0, -50],
  crest: [52, 144, 8, [0, 0.3, -1], 0, -45],
  sink: [50, 104, 8, [0, -0.6, -1], -25, 45],
  vee: [44, 158, 9, LOW, 20, 10],
  up: [31, 164, 12, OUT],
  arch: [24, 158, 12, OUT, -75, -40],
  goal: [39, 143, 8, DOWN],
  roof: [35, 151, 8, LOW, -40, 70],
  hello: [43, 140, 14, DOWN, 10, 15],
  bye: [28, 143, 17, LOW, 20, 15],
  scare: [39, 103, 8, [1, 0.8, -0.2]],
  front: [15, 124, 43, DOWN, 80],
  stop: [17, 128, 40, DOWN, 80, 70],
  press: [22, 102, 28, BACK, 80, 30],
  offer: [37, 109, 28, DOWN, -80, 10],
  shrug: [40, 112, 16, [0, -1, -0.4], -85, 25],
  across: [-6, 122, 33, LOW, 50],
  sweep: [-1, 97, 24, OUT, 20],
  sky: [8, 152, 31, LOW, 40],
  chest: [11, 120, 20, OUT, 10],
  bar: [8, 127, 22, [1, 0.1, 0]],
  wing: [19, 120, 15, [1, 0.8, -0.1], 0, -35],
  tuck: [16, 119, 17, DOWN, 30, -40],
  guard: [13, 127, 25, DOWN],
  clap: [3, 122, 27, LOW, -15, 25],
  apart: [24, 120, 28, DOWN, 0, 15],
  pray: [3.5, 118, 21, LOW, -50, 60],
  over: [5, 123, 27, OUT, 10],
  under: [5, 107, 23, OUT, 10],
  far: [6, 114, 34, OUT, 10],
  near: [7, 114, 18, OUT, 10],
  paw: [14, 130, 23, DOWN, 85, -65],
  cheek: [13, 128, 14, [0.2, -1, 0.6], -20, 25],
  chin: [7, 124, 17, [0.2, -1, 0.5], -60, -15],
  brim: [22, 146, 19, AHEAD, 0, -35],
  temple: [22, 139, 11, AHEAD, -35, -10],
  ear: [22, 135, 2, AHEAD, -35, -5],
  crown: [25, 148, 1, [1, 0, 0.6], -65, -30],
  nape: [25, 144, -2, [1, 0, 0.6], -65, -45],
  collar: [-2, 117, 17, [0.6, -1, 0.5], -50, -10],
  belly: [8, 101, 16, OUT, -15, -15],
  thigh: [17, 87, 13, OUT, 35],
};

/** The middle of an arm's range. Turns measured from here never come near half a circle. */
const CENTRE = turn(-35, -35, -10);
const SHOULDER = new Vector3(...bodySkeleton().find(({ name }) => name === "LeftArm")!.at);

/** The upper arm's turn from `CENTRE` in three numbers, then elbow, roll and flex in degrees. */
function jointsOf([x, y, z, elbow, roll = 0, flex = 0]: ArmPose): number[] {
  const reach = new Vector3(x, y, z).divideScalar(100).sub(SHOULDER);
  const { upper, lower, hinge } = bendLimb(reach, new Vector3(...elbow), UPPER_ARM, FOREARM);
  const swing = CENTRE.clone().invert().multiply(turnOfAxes(upper, hinge.negate()));
  // Projected from the sphere of turns, where values in between are turns in between.
  const axis = new Vector3(swing.x, swing.y, swing.z).divideScalar(
    swing.w + (swing.w < 0 ? -1 : 1),
  );
  return [...axis, MathUtils.radToDeg(upper.angleTo(lower)), roll, flex];
}

function upperTurn(x: number, y: number, z: number): Quaternion {
  return new Quaternion(2 * x, 2 * y, 2 * z, 1 - x * x - y * y - z * z)
    .normalize()
    .premultiply(CENTRE);
}

/** A left arm's turns within the chest. */
export interface ArmFrame {
  upper: Quaternion;
  forearm: Quaternion;
  hand: Quaternion;
  /** From -1, hanging, to 1, straight up. */
  raised: number;
}

/** Each joint follows more loosely than the one above it, so that a swing runs down the arm. */
const JOINT_HERTZ = [4.6, 4.6, 4.6, 4, 3.4, 3];
/** Degrees that a hand trails behind an arm which rises by its length in a second. */
const HAND_DRAG = 5;

export function swingArm(words: Key<string>[], timing: Timing, snap: number): ArmFrame[] {
  const keys = readWords(words, (word) => jointsOf(lookUp(POSES, word)));
  const [x, y, z, elbow, roll, flex] = JOINT_HERTZ.map((hertz, joint): Curve => {
    const own = keys.map(({ beat, value }) => ({ beat, value: value[joint] }));
    return followed(curveThrough(own, timing, snap), timing, hertz);
  });
  const uppers = timing.frames.map((_, frame) => upperTurn(x[frame], y[frame], z[frame]));
  const raised = uppers.map((upper) => new Vector3(1, 0, 0).applyQuaternion(upper).y);
  return uppers.map((upper, frame) => {
    const rising = (raised.at(frame - 1)! - raised.at(frame - 2)!) / timing.frameSeconds;
    const drag = 30 * Math.tanh((HAND_DRAG * rising) / 30);
    const half = turn(roll[frame] / 2);
    const forearm = upper
      .clone()
      .multiply(turn(0, -Math.max(2, elbow[frame])))
      .multiply(half);
    const hand = forearm
      .clone()
      .multiply(half)
      .multiply(turn(0, 0, flex[frame] - drag));
    return { upper, forearm, hand, raised: raised[frame] };
  });
}
