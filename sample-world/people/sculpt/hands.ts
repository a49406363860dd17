/** Hands at ease. In a hand's space x runs from the wrist to the fingertips; the palm faces down. */
import {
  blend,
  ease,
  ellipsoid,
  type Field,
  type Knot,
  length,
  mix,
  moved,
  tube,
} from "../../figures/fields.ts";
import type { Joint } from "../../figures/rig.ts";
import type { Handover } from "../../figures/skin.ts";
import { chain, HEIGHTS, SIDES, type Side } from "../skeleton.ts";
import { type Body, type Build, WRIST } from "./body.ts";

export type Finger = "thumb" | "index" | "middle" | "ring" | "pinky";
/** The name of a finger's bone; segment 1 is nearest the palm. */
export type FingerNames = (side: Side, finger: Finger, segment: number) => string;

/** Radians by which each segment slopes down. The runtime curls only fingers that are bent. */
const SLOPES = [0.12, 0.42, 0.7];

/** Three joints and the tip. */
function finger(x: number, z: number, size: number, spread: number): Knot[] {
  // The knuckle. Each later knot starts from the one pushed before it, so the segments must be
  // added in order.
  const knots: Knot[] = [[x, 0.001, z, 0.0105]];
  SLOPES.forEach((slope, segment) => {
    const [fromX, fromY, fromZ] = knots[segment]!;
    // The three shares add up to 1, so `size` is the finger's length from knuckle to tip before
    // `spread` leads it sideways. The slopes are measured from level, not added up: the last
    // segment slopes by 0.7 in all.
    const step = size * [0.42, 0.32, 0.26][segment]!;
    knots.push([
      fromX + step * Math.cos(slope),
      fromY - step * Math.sin(slope),
      fromZ + step * spread,
      mix(0.0098, 0.0082, segment / 2),
    ]);
  });
  return knots;
}

/**
 * The thumb must come first, because `hands` picks it out by position. Every finger has four
 * knots: three joints, then the tip. Positive z is the thumb's side.
 */
const FINGERS: [Finger, Knot[]][] = [
  [
    "thumb",
    [
      [0.024, -0.005, 0.016, 0.015],
      [0.044, -0.014, 0.033, 0.0125],
      [0.062, -0.022, 0.042, 0.0105],
      [0.079, -0.028, 0.043, 0.0092],
    ],
  ],
  ["index", finger(0.076, 0.0245, 0.056, 0.05)],
  ["middle", finger(0.079, 0.0075, 0.061, 0.01)],
  ["ring", finger(0.077, -0.0095, 0.057, -0.03)],
  ["pinky", finger(0.07, -0.025, 0.047, -0.08)],
];
/**
 * Built once and used both for the shape in `hands` and for the weights in `nearestTo`, so the two
 * agree on where a finger ends.
 */
const FINGER_SHAPES = FINGERS.map(([, knots]) => tube(knots, 6));

const onHands = (body: Body, field: Field) => body.onArms(moved(field, [WRIST, 0, 0]));

export function hands(body: Body): Field {
  // The fingers are blended with one another by only 0.002, which keeps them apart, and then with
  // palm and thumb by 0.01 for a soft transition.
  const [thumb, ...fingers] = FINGER_SHAPES;
  const palm = ellipsoid([0.047, -0.001, 0], [0.043, 0.0165, 0.035]);
  return onHands(body, blend(0.01, palm, thumb!, blend(0.002, ...fingers)));
}

/**
 * Joints sit at the first three knots; the tip has none. The places must match `onHands`, which
 * also starts at WRIST, or the fingers would bend beside their knuckles.
 */
export function fingerJoints(build: Build, name: FingerNames): Joint[] {
  return SIDES.flatMap(([side, sign]) =>
    FINGERS.flatMap(([which, knots]) =>
      chain(
        `${side}Hand`,
        knots
          .slice(0, 3)
          .map(([x, y, z], index) => [
            name(side, which, index + 1),
            [sign * (build.shoulder + WRIST + x), HEIGHTS.shoulder + y, z],
          ]),
      ),
    ),
  );
}

export function fingerHandovers(body: Body, name: FingerNames): Handover[] {
  return SIDES.flatMap(([side]) =>
    FINGERS.flatMap(([which, knots], index) =>
      [0, 1, 2].map((segment): Handover => {
        // Knots count from 0 and bone names from 1, so segment 0 passes from the hand to bone 1,
        // and segment 1 from bone 1 to bone 2.
        const past = pastJoint(knots[segment]!, knots[segment + 1]!);
        // The hand is shared by all fingers, so the first handover must be confined to its own
        // finger. The later ones take over from a bone of the same finger and need no such limit.
        const own = segment === 0 ? nearestTo(index) : () => 1;
        return [
          segment === 0 ? `${side}Hand` : name(side, which, segment),
          name(side, which, segment + 1),
          onHands(body, (x, y, z) => past(x, y, z) * own(x, y, z)),
        ];
      }),
    ),
  );
}

function pastJoint([ax, ay, az]: Knot, [bx, by, bz]: Knot): Field {
  // Divided by `size`, the product is the distance in metres along the segment from its joint: 0
  // at 0.008 before it, half at the joint, 1 at 0.008 past it. The two knots must differ.
  const [u, v, w] = [bx - ax, by - ay, bz - az];
  const size = length(u, v, w);
  return (x, y, z) => ease(-0.008, 0.008, ((x - ax) * u + (y - ay) * v + (z - az) * w) / size);
}

/** 1 on one finger, 0 on its neighbours and on the palm. */
function nearestTo(index: number): Field {
  const others = blend(0, ...FINGER_SHAPES.filter((_, other) => other !== index));
  return (x, y, z) => {
    // Full within 0.002 of the finger and gone at 0.012. The second factor settles the gap between
    // two fingers: half where both are equally near, full once this one is nearer by 0.002.
    const distance = FINGER_SHAPES[index]!(x, y, z);
    return ease(0.012, 0.002, distance) * ease(-0.002, 0.002, others(x, y, z) - distance);
  };
}
