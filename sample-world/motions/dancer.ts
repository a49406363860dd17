/** Performs what is written down: the feet lead, the hips balance over them, the rest follows. */
import { MathUtils, Quaternion, Vector3 } from "three";
import { turn } from "../figures/rig.ts";
import { bodySkeleton, HEIGHTS, PELVIS, SIDES, type Side } from "../people/skeleton.ts";
import { type ArmFrame, swingArm } from "./arms.ts";
import { anticipated, type Curve, curveThrough, followed, type Timing } from "./curves.ts";
import { type FootFrame, stepFeet } from "./feet.ts";
import { bendLimb, turnOfAxes } from "./limb.ts";
import {
  beatsOf,
  type Choreography,
  type Move,
  NUMBER_LINES,
  type NumberLine,
  readWords,
  sideOf,
  wordsOf,
} from "./notation.ts";

const FRAMES_PER_SECOND = 30;

export interface BodyFrame {
  /** Of the pelvis from its place at rest, in metres. */
  shift: Vector3;
  /** Each bone's turn out of the T-pose, in the figure's space. */
  turns: Record<string, Quaternion>;
}

export interface Manner {
  seconds: number;
  /** Beats by which the music's first beat follows the motion's start. */
  offset?: number;
  /** Factors on lines of numbers: the same steps in another body's way. */
  accents?: Partial<Record<NumberLine, number>>;
}

type Attitude = Record<NumberLine, number>;

export const restPlaces = new Map(
  bodySkeleton().map(({ name, at }) => [name === PELVIS ? "Hips" : name, new Vector3(...at)]),
);
const span = (from: string, to: string) => restPlaces.get(to)!.clone().sub(restPlaces.get(from)!);
const THIGH = span("LeftUpLeg", "LeftLeg");
const SHIN = span("LeftLeg", "LeftFoot");
const LEG_LENGTH = span("LeftUpLeg", "LeftFoot").length();

/** The farther from the hips, the more loosely a part follows. */
const HERTZ: Attitude = {
  face: 6,
  sway: 6,
  dip: 6,
  hip: 6,
  bounce: 2,
  twist: 4.2,
  lean: 3.8,
  bow: 3.8,
  shrug: 6,
  rock: 6,
  look: 3.6,
  tilt: 3,
  nod: 3.6,
};

const numberKeys = (moves: Move[], line: NumberLine) =>
  readWords(wordsOf(moves, line, "0"), Number);

/** Degrees, by way of a direction, so that a full turn may end where it began. */
function headings(moves: Move[], timing: Timing): Curve {
  const keys = numberKeys(moves, "face");
  const [x, z] = [Math.sin, Math.cos].map((part) =>
    curveThrough(
      keys.map(({ beat, value }) => ({ beat, value: part(MathUtils.degToRad(value)) })),
      timing,
    ),
  );
  return x.map((_, frame) => MathUtils.radToDeg(Math.atan2(x[frame], z[frame])));
}

function attitudes(
  { moves, snap }: Choreography,
  timing: Timing,
  { accents = {} }: Manner,
): Attitude[] {
  const curves = NUMBER_LINES.map((line) =>
    line === "face"
      ? headings(moves, timing)
      : followed(curveThrough(numberKeys(moves, line), timing, snap), timing, HERTZ[line]),
  );
  return timing.frames.map((beat, frame) => {
    const entries = NUMBER_LINES.map((line, at) => [
      line,
      curves[at][frame] * (accents[line] ?? 1),
    ]);
    const attitude = Object.fromEntries(entries) as Attitude;
    // The knees give on the beat; chest and head are carried along a moment later.
    const give = (late: number) =>
      attitude.bounce * (1 - MathUtils.smoothstep(MathUtils.pingpong(beat - late, 0.5), 0, 0.5));
    attitude.dip += give(0.04);
    attitude.bow += 0.6 * give(0.12);
    attitude.nod += 1.5 * give(0.22) - 0.8 * attitude.bounce;
    return attitude;
  });
}

/** A value of the feet, by how much each carries. The weight starts to move before a foot does. */
function underWeight(
  feet: FootFrame[][],
  timing: Timing,
  measure: (foot: FootFrame) => number,
): Curve {
  const curve = feet.map(([left, right]) =>
    MathUtils.lerp(
      measure(left),
      measure(right),
      (right.load + 0.2) / (left.load + right.load + 0.4),
    ),
  );
  return anticipated(curve, timing, 0.3);
}

function trunkTurns({ face, sway, dip, hip, twist, lean, bow, look, tilt, nod }: Attitude) {
  const facing = (yaw: number, pitch: number, roll: number) =>
    turn(0, face + yaw).multiply(turn(pitch, 0, roll));
  // A hip that is pushed out rises, and the shoulders answer it the other way.
  const roll = 1.3 * sway;
  const Hips = facing(hip + 0.25 * twist, 0.4 * bow + 0.5 * dip, roll - 0.2 * lean);
  const Spine2 = facing(twist + 0.2 * hip, bow + 0.45 * dip, -lean + 0.15 * roll);
  const Head = facing(look + 0.4 * twist, nod + 0.45 * bow, -tilt - 0.6 * lean);
  return {
    Hips,
    Spine: Hips.clone().slerp(Spine2, 0.4),
    Spine1: Hips.clone().slerp(Spine2, 0.75),
    Spine2,
    Neck: Spine2.clone().slerp(Head, 0.5),
    Head,
  };
}

const hipJoint = ({ shift, turns }: BodyFrame, side: Side) =>
  span("Hips", `${side}UpLeg`).applyQuaternion(turns.Hips).add(restPlaces.get("Hips")!).add(shift);

/** Metres by which the pelvis is too high for a leg to reach its foot. */
function overreach(body: BodyFrame, feet: FootFrame[]): number {
  const gaps = SIDES.map(([side], at) => {
    const { x, y, z } = hipJoint(body, side).sub(feet[at].ankle);
    return y - Math.sqrt(Math.max(0.1, LEG_LENGTH ** 2 - x * x - z * z));
  });
  return Math.max(0, ...gaps);
}

function balancedTrunks(poses: Attitude[], feet: FootFrame[][], timing: Timing): BodyFrame[] {
  const x = underWeight(feet, timing, ({ ankle }) => ankle.x);
  const z = underWeight(feet, timing, ({ ankle }) => ankle.z);
  const rise = anticipated(
    feet.map((both) => Math.min(...both.map(({ ankle }) => ankle.y)) - HEIGHTS.ankle),
    timing,
    0.12,
  );
  const bodies = poses.map((pose, frame) => {
    // Bent knees bring the weight onto the balls of the feet; a bow sends the seat back.
    const own = new Vector3(pose.sway, -pose.dip, 0.1 * pose.dip - 0.2 * pose.bow).divideScalar(
      100,
    );
    const shift = own
      .applyQuaternion(turn(0, pose.face))
      .add(new Vector3(x[frame], rise[frame], z[frame]));
    return { shift, turns: trunkTurns(pose) };
  });
  // Sinking ahead of a long step keeps the knee from snapping straight.
  const tooHigh = bodies.map((body, frame) => overreach(body, feet[frame]));
  const sunk = anticipated(tooHigh, timing, 0.2);
  for (const [frame, { shift }] of bodies.entries())
    shift.y -= Math.max(tooHigh[frame], 1.4 * sunk[frame]);
  return bodies;
}

function addLeg(body: BodyFrame, side: Side, { ankle, foot, toes, yaw }: FootFrame): void {
  const reach = ankle.clone().sub(hipJoint(body, side));
  // The knee bends over the toes, in a plane that holds however far the foot is ahead or behind.
  const across = new Vector3(1, 0, 0).applyQuaternion(turn(0, yaw).slerp(body.turns.Hips, 0.3));
  const { upper, lower, hinge } = bendLimb(
    reach,
    reach.clone().cross(across),
    THIGH.length(),
    SHIN.length(),
  );
  const turnOf = (rest: Vector3, direction: Vector3) =>
    turnOfAxes(hinge, direction).multiply(
      turnOfAxes(new Vector3(1, 0, 0), rest.clone().normalize()).invert(),
    );
  body.turns[`${side}UpLeg`] = turnOf(THIGH, upper);
  body.turns[`${side}Leg`] = turnOf(SHIN, lower);
  body.turns[`${side}Foot`] = foot;
  body.turns[`${side}ToeBase`] = toes;
}

function addArm(
  { turns }: BodyFrame,
  [side, sign]: (typeof SIDES)[number],
  arm: ArmFrame,
  { shrug, rock }: Attitude,
): void {
  const onChest = ({ x, y, z, w }: Quaternion) =>
    new Quaternion(x, sign * y, sign * z, w).premultiply(turns.Spine2);
  // The collarbone takes a share of every raised arm.
  const collar = -6 + 28 * MathUtils.smoothstep(arm.raised, -0.8, 1);
  turns[`${side}Shoulder`] = onChest(turn(0, 0, collar + shrug + sign * rock));
  turns[`${side}Arm`] = onChest(arm.upper);
  turns[`${side}ForeArm`] = onChest(arm.forearm);
  turns[`${side}Hand`] = onChest(arm.hand);
}

/** The frames of one loop; the frame after the last is the first. */
export function perform(choreography: Choreography, manner: Manner): BodyFrame[] {
  const { moves, snap } = choreography;
  const { seconds, offset = 0 } = manner;
  const beats = beatsOf(moves);
  const count = Math.round(seconds * FRAMES_PER_SECOND);
  const frames = Array.from({ length: count }, (_, frame) =>
    MathUtils.euclideanModulo((frame * beats) / count - offset, beats),
  );
  const timing = { beats, frames, frameSeconds: seconds / count };

  const poses = attitudes(choreography, timing, manner);
  const feet = stepFeet(
    wordsOf(moves, "feet", "home"),
    timing,
    (beat) => headings(moves, { ...timing, frames: [beat] })[0],
  );
  const arms = SIDES.map((_, side) =>
    swingArm(sideOf(wordsOf(moves, "arms", "down"), side), timing, snap),
  );
  const bodies = balancedTrunks(poses, feet, timing);
  for (const [frame, body] of bodies.entries()) {
    for (const [at, side] of SIDES.entries()) {
      addLeg(body, side[0], feet[frame][at]);
      addArm(body, side, arms[at][frame], poses[frame]);
    }
  }
  return bodies;
}
