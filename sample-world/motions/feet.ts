/** Footwork: where the feet are put, and the steps between. One ball is always on the floor. */
import { MathUtils, type Quaternion, Vector3 } from "three";
import { turn } from "../figures/rig.ts";
import { BALL_Z, HEEL_Z, HEIGHTS, LEG_X, SIDES } from "../people/skeleton.ts";
import { indexAt, keyAt, type Timing } from "./curves.ts";
import { type Key, lookUp, readWords, sideOf } from "./notation.ts";

const { degToRad, euclideanModulo, lerp, smoothstep } = MathUtils;

/** Places of a left foot: centimetres to the left and ahead, and degrees that its toes point out. */
const PLACES: Record<string, [x: number, z: number, yaw: number]> = {
  rest: [LEG_X * 100, 0, 0],
  home: [11, 0, 8],
  out: [24, 0, 14],
  wide: [35, 0, 26],
  /** Beside the other foot when that is `out`, and when it is `wide`. */
  in: [-7, -1, 4],
  join: [-18, -1, 0],
  ahead: [10, 22, 8],
  back: [10, -22, 10],
  corner: [25, 19, 22],
  rear: [26, -19, 22],
  cross: [-6, 21, 12],
  behind: [-9, -23, 14],
  /** Behind the other foot when that is `out`. */
  curtsy: [-25, -23, 12],
};

interface Shape {
  /** Degrees: the heel rises about the ball, or below 0 the toes about the heel. */
  pitch?: number;
  /** Degrees that the foot swivels outward on its ball. */
  swivel?: number;
  /** Centimetres above the floor, and ahead of its place. */
  lift?: number;
  reach?: number;
  /** How readily it carries the body. */
  load?: number;
}

/** What a foot does in its place; written after a "+". */
const SHAPES: Record<string, Shape> = {
  flat: {},
  tap: { pitch: 38, load: 0.15 },
  toe: { pitch: 26 },
  heel: { pitch: -28, load: 0.1 },
  open: { pitch: 10, swivel: 26 },
  shut: { pitch: 10, swivel: -28 },
  lift: { pitch: 15, lift: 7, load: 0 },
  knee: { pitch: 35, lift: 25, reach: 10, load: 0 },
  kick: { pitch: -12, lift: 17, reach: 30, load: 0 },
  high: { pitch: -50, lift: 42, reach: 62, load: 0 },
  flick: { pitch: 85, lift: 20, reach: -34, load: 0 },
};

/** A foot by its ball, in metres and degrees. */
interface Foothold {
  x: number;
  z: number;
  lift: number;
  yaw: number;
  pitch: number;
  load: number;
}

export interface FootFrame extends Foothold {
  ankle: Vector3;
  foot: Quaternion;
  toes: Quaternion;
}

function readFoothold(word: string, sign: number, heading: number): Foothold {
  const [place, shape = "flat"] = word.split("+");
  const [x, z, yaw] = lookUp(PLACES, place);
  const { pitch = 0, swivel = 0, lift = 0, reach = 0, load = 1 } = lookUp(SHAPES, shape);
  const ball = new Vector3(0, 0, BALL_Z + reach / 100).applyQuaternion(turn(0, sign * yaw));
  ball.add(new Vector3((sign * x) / 100, 0, z / 100)).applyQuaternion(turn(0, heading));
  return {
    x: ball.x,
    z: ball.z,
    lift: lift / 100,
    yaw: heading + sign * (yaw + swivel),
    pitch,
    load,
  };
}

const distance = (from: Foothold, to: Foothold) => Math.hypot(to.x - from.x, to.z - from.z);
const isOnBall = ({ lift, pitch }: Foothold) => lift === 0 && pitch >= 0;
const staysDown = ([from, to]: Foothold[]) =>
  isOnBall(from) && isOnBall(to) && distance(from, to) < 1e-6;

/** A foot that changes its place peels off the floor, travels in an arc, and is set down from above. */
function between([from, to]: Foothold[], share: number): Foothold {
  const eased = smoothstep(share, 0, 1);
  const mix = (field: keyof Foothold) => lerp(from[field], to[field], eased);
  const stride = distance(from, to);
  const arc = stride > 1e-6 ? Math.sin(Math.PI * share) : 0;
  const travelled = smoothstep(share, from.lift > 0 ? 0 : 0.12, to.lift > 0 ? 1 : 0.88);
  const isStep = from.lift === 0 && to.lift === 0;
  return {
    x: lerp(from.x, to.x, travelled),
    z: lerp(from.z, to.z, travelled),
    lift: mix("lift") + arc ** 1.5 * (isStep ? 0.03 + 0.09 * stride : 0.015),
    yaw: from.yaw + (euclideanModulo(to.yaw - from.yaw + 180, 360) - 180) * eased,
    pitch: mix("pitch") + (isStep ? 14 * arc ** 2 : 0),
    load: mix("load") * (1 - Math.min(1, 2 * arc)),
  };
}

/** Both feet on their way. When both have to leave the floor, one goes after the other. */
function stepBoth(ways: Foothold[][], share: number): Foothold[] {
  if (ways.some(staysDown)) return ways.map((way) => between(way, share));
  // The one that is free goes first, and the one that will be free last.
  const [left, right] = ways.map(([from, to]) => to.load - from.load);
  const first = left >= right ? 0 : 1;
  return ways.map((way, side) =>
    between(way, MathUtils.clamp(2 * share - (side === first ? 0 : 1), 0, 1)),
  );
}

function placeFoot(hold: Foothold): FootFrame {
  const { x, z, lift, yaw, pitch } = hold;
  const heading = turn(0, yaw);
  const pivot = pitch >= 0 ? new Vector3(0, HEIGHTS.ball, 0) : new Vector3(0, 0, HEEL_Z - BALL_Z);
  const ankle = new Vector3(0, HEIGHTS.ankle, -BALL_Z)
    .sub(pivot)
    .applyQuaternion(turn(pitch))
    .add(pivot);
  ankle.applyQuaternion(heading).add(new Vector3(x, lift, z));
  // The floor bends the toes; in the air they go with the foot.
  const toePitch =
    pitch < 0 ? pitch : pitch * Math.min(1, lift / (0.1 * Math.sin(degToRad(pitch)) + 0.02));
  return {
    ...hold,
    ankle,
    foot: heading.clone().multiply(turn(pitch)),
    toes: heading.multiply(turn(toePitch)),
  };
}

/** The longest that a step takes; a foot with more time waits before it. */
const STEP_BEATS = 0.9;

/** The left and the right foot in every frame. */
export function stepFeet(
  words: Key<string>[],
  { beats, frames }: Timing,
  headingAt: (beat: number) => number,
): FootFrame[][] {
  const sides = SIDES.map(([, sign], side) =>
    readWords(sideOf(words, side), (word, beat) => readFoothold(word, sign, headingAt(beat))),
  );
  return frames.map((beat) => {
    const index = indexAt(sides[0], beat);
    const ways = sides.map((keys) => [keyAt(keys, index, beats), keyAt(keys, index + 1, beats)]);
    const [from, to] = ways[0];
    const length = Math.min(STEP_BEATS, to.beat - from.beat);
    const share = Math.max(0, 1 - (to.beat - beat) / length);
    return stepBoth(
      ways.map((way) => way.map(({ value }) => value)),
      share,
    ).map(placeFoot);
  });
}
