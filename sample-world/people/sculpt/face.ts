/** Eyes, brows and mouth, drawn in the head's space, and what moves them. */
import {
  area,
  type Decal,
  type Drawing,
  flipped,
  layDecal,
  oval,
  roundness,
  type Spot,
  stroke,
} from "../../figures/decals.ts";
import { clamp, ease, type Field, mix } from "../../figures/fields.ts";
import type { Sheet } from "../../figures/figure.ts";
import { bands, type Ramp } from "../../figures/palette.ts";
import { type Joint, type Point, turn } from "../../figures/rig.ts";
import type { Weights } from "../../figures/skin.ts";
import { SIDES, type Side } from "../skeleton.ts";
import { EYE, HEAD_SCALE, HEAD_Y, onHead } from "./head.ts";

/**
 * The lengths here are in the head's space, so `raise` enlarges them with everything else: a grin
 * of 0.01 ends up 0.0114 wide on the figure.
 */
export interface Face {
  iris: string;
  brows: string;
  lips: string;
  /** Half the thickness of a brow. */
  browWeight: number;
  lashes: boolean;
  /** How far the smile is open, in metres. */
  grin: number;
}

/** The bones of one side, each list from the nose outwards. What has no bone stays with the head. */
export type FaceBones = (side: Side) => {
  /**
   * A list that is missing or empty is allowed: no joint is made for it, and `shareOut` then
   * leaves the whole weight with the head.
   */
  upperLid?: string[];
  lowerLid?: string[];
  brow?: string[];
  lipCorner?: string[];
};

export interface FaceRig {
  bones: FaceBones;
  jaw?: string;
  /** Whether the face has morph targets. */
  morphs?: boolean;
}

/** Radians about a lid bone's own x axis that close the eye. */
export const LID_CLOSED = { upper: -0.58, lower: 0.14 };

/**
 * These three are measured from EYE: half the width of the opening, and how far its upper and
 * lower edge lie above and below EYE.y at the middle.
 */
const EYE_WIDTH = 0.0205;
const EYE_TOP = 0.019;
const EYE_BOTTOM = 0.0155;
const MOUTH = { y: -0.081, width: 0.023 };
/** The lids swing about a point this far behind the eye. */
const LID_RADIUS = 0.056;
const DARK = "#2b1a18";
const WHITE = "#fffaf4";

/**
 * Places are written in the head's space and scaled here exactly as `raise` scales the drawings,
 * so that the joints stay under the decals they move.
 */
export function faceJoints({ bones, jaw }: FaceRig): Joint[] {
  const joint = (name: string, [x, y, z]: Point): Joint => {
    return { name, parent: "Head", at: [HEAD_SCALE * x, HEAD_Y + HEAD_SCALE * y, HEAD_SCALE * z] };
  };
  // The brow's bones are spaced 0.019 apart from 0.033 outwards, so a list of three gives 0.033,
  // 0.052 and 0.071. The order of the names therefore decides which place each bone gets.
  const sides = SIDES.flatMap(([side, sign]) => {
    const { upperLid = [], lowerLid = [], brow = [], lipCorner = [] } = bones(side);
    // All lids of a side share this pivot. It is level with the middle of the line from
    // `closedAt`, EYE.y - 0.011, so a point on that line needs no turn to be closed, and the angle
    // of any other follows from its height above or below it.
    const pivot: Point = [sign * EYE.x, EYE.y - 0.011, 0.113 - LID_RADIUS];
    return [
      // Turned about, so that a negative angle lowers the lid.
      ...[...upperLid, ...lowerLid].map((name) => ({ ...joint(name, pivot), axes: turn(0, 180) })),
      ...brow.map((name, at) => joint(name, [sign * (0.033 + 0.019 * at), EYE.y + 0.04, 0.11])),
      ...lipCorner.map((name) => joint(name, [sign * MOUTH.width, MOUTH.y, 0.105])),
    ];
  });
  return jaw ? [...sides, joint(jaw, [0, MOUTH.y, 0])] : sides;
}

export function faceSheets(ground: Field, face: Face, rig: FaceRig): Sheet[] {
  const decals = [
    ...SIDES.flatMap(([side, sign]) => [
      ...eye(face, rig, side, sign),
      brow(face, rig, side, sign),
    ]),
    mouth(face, rig),
  ];
  // `raise` and `lower` undo each other. The mouth's -0.081 becomes 1.5 - 0.0923 = 1.4077 and
  // comes back as -0.081. Change one only together with the other and with `onHead`.
  const raise = ([x, y]: Spot): Spot => [HEAD_SCALE * x, HEAD_Y + HEAD_SCALE * y];
  const lower = ([x, y]: Spot): Spot => [x / HEAD_SCALE, (y - HEAD_Y) / HEAD_SCALE];
  return decals.map(({ drawing, weights, morphs = {}, ...decal }) => {
    // A morph is worked out in the head's space: the spot is lowered, moved and raised again.
    // Without `rig.morphs` the list is empty and the decal gets no targets.
    const moves = Object.entries(rig.morphs ? morphs : {}).map(([name, move]) => [
      name,
      (spot: Spot, height: number) => raise(move(lower(spot), height)),
    ]);
    return layDecal(onHead(ground), {
      ...decal,
      drawing: drawing.map((column) => column.map(raise)),
      // Only the spot is converted. The height is no length in the head's space, so it passes
      // through unscaled.
      weights: (spot, height) => weights(lower(spot), height),
      morphs: Object.fromEntries(moves),
    });
  });
}

/** A share of weight for the bones of a row around a place from 0 to 1; the rest is the head's. */
function shareOut(row: readonly string[] = [], place: number, share: number): Weights {
  // The head gives up weight only when there are bones to take it, so the sum stays 1 even for an
  // empty row.
  const weights: Weights = new Map([["Head", row.length > 0 ? 1 - share : 1]]);
  row.forEach((bone, index) => {
    // Each bone's weight falls off linearly to its neighbours. With three bones and a place of
    // 0.25 the position is 0.5, so the first two get half the share each and the third nothing. A
    // single bone gets the whole share wherever the place is.
    weights.set(bone, share * clamp(1 - Math.abs(clamp(place) * (row.length - 1) - index)));
  });
  return weights;
}

/** Lower and upper edge of the open left eye. */
function eyeOpening(x: number): Spot {
  // Both edges meet at EYE.y - 0.002 in the corners. The power of 0.8 keeps the lower edge fuller
  // towards them than the upper one. This holds for positive x only; the right eye is made by
  // flipping.
  const round = roundness(x - EYE.x, EYE_WIDTH);
  return [
    EYE.y - 0.002 - (EYE_BOTTOM - 0.002) * round ** 0.8,
    EYE.y - 0.002 + (EYE_TOP + 0.002) * round,
  ];
}

/** Where the lids meet. */
const closedAt = (x: number) => EYE.y - 0.003 - 0.008 * roundness(Math.abs(x) - EYE.x, EYE_WIDTH);

/** An oval, as far as the lids leave it open. */
function inEye(x: number, y: number, halfWidth: number, halfHeight: number): Drawing {
  // Both edges are held within the opening, so a column outside it shrinks to nothing. The iris
  // alone would reach from 0.0162 below EYE.y to 0.0202 above, but the opening ends at 0.0155 and
  // 0.019, so both lids cut it.
  return area(EYE.x + x - halfWidth, EYE.x + x + halfWidth, (at) => {
    const half = halfHeight * roundness(at - EYE.x - x, halfWidth);
    const [low, high] = eyeOpening(at);
    return [clamp(EYE.y + y - half, low, high), clamp(EYE.y + y + half, low, high)];
  });
}

function eye(face: Face, rig: FaceRig, side: Side, sign: number): Decal[] {
  const { upperLid, lowerLid } = rig.bones(side);
  const iris: Ramp = [
    [0.1, face.iris],
    [0.8, DARK],
  ];
  // The points follow the upper edge from the nose outwards and stop at 0.9, so that `corner` can
  // carry the stroke on: up and out with lashes, down to the corner without.
  const lid = [-1, -0.8, -0.4, 0.1, 0.6, 0.9].map((at): Spot => {
    const x = EYE.x + at * EYE_WIDTH;
    return [x, eyeOpening(x)[1]];
  });
  const corner: Spot = face.lashes
    ? [EYE.x + 0.028, EYE.y + 0.006]
    : [EYE.x + 0.022, EYE.y - 0.003];
  // The order is from the bottom layer to the top one. The two highlights shift by `sign` because
  // the right eye is flipped afterwards; this way they fall on the same side of both irises, as
  // from one light.
  const layers: [Drawing, Ramp][] = [
    [area(EYE.x - EYE_WIDTH, EYE.x + EYE_WIDTH, eyeOpening), WHITE],
    [inEye(-0.0015, 0.002, 0.0152, 0.0182), iris],
    [inEye(-0.0015, 0.003, 0.0085, 0.0102), DARK],
    [oval([EYE.x - 0.0015 - sign * 0.0052, EYE.y + 0.008], 0.0043), WHITE],
    [oval([EYE.x - 0.0015 + sign * 0.006, EYE.y - 0.0065], 0.0019), WHITE],
    [stroke([...lid, corner], face.lashes ? 0.003 : 0.0022), DARK],
  ];
  return layers.map(([drawing, ramp], order): Decal => {
    // The lash stroke must stay the last layer, since it is recognised by its position.
    const isLash = order === layers.length - 1;
    /** How far a spot sinks when the eye closes. The lashes keep their thickness. */
    const drop = ([x, y]: Spot, height: number) =>
      y - closedAt(x) - (isLash ? 0.004 * (height - 0.5) : 0);
    // These weights are asked for spots of both eyes, hence the absolute x. The place runs from 0
    // at the corner by the nose to 1 at the outer one.
    const weights = (spot: Spot, height: number) => {
      const place = 0.5 + (Math.abs(spot[0]) - EYE.x) / (2 * EYE_WIDTH);
      // The drop over the radius is the sine of the angle a spot must turn, and its share is that
      // part of the full closing turn. The top of the eye drops 0.03: 0.536 / 0.548 gives 0.98 to
      // the upper lid. Spots below the closing line have a negative drop and go to the lower lid.
      const sinks = drop(spot, height) / LID_RADIUS;
      return sinks > 0
        ? shareOut(upperLid, place, clamp(sinks / Math.sin(-LID_CLOSED.upper)))
        : shareOut(lowerLid, place, clamp(-sinks / LID_CLOSED.lower));
    };
    // A share of 1 brings every spot to the closing line, from above and from below; a negative
    // share moves it away and widens the eye.
    const closing =
      (share: number) =>
      (spot: Spot, height: number): Spot => [spot[0], spot[1] - share * drop(spot, height)];
    return {
      drawing: sign > 0 ? drawing : flipped(drawing),
      ramp,
      lift: 0.001 + 0.0004 * order,
      weights,
      morphs: {
        [`Eye_Blink_${side[0]}`]: closing(1),
        [`Eye_Squint_${side[0]}`]: closing(0.6),
        [`Eye_Wide_${side[0]}`]: closing(-0.3),
      },
    };
  });
}

function brow(face: Face, rig: FaceRig, side: Side, sign: number): Decal {
  const drawing = stroke(
    [
      [EYE.x - 0.018, EYE.y + 0.037],
      [EYE.x + 0.002, EYE.y + 0.0415],
      [EYE.x + 0.022, EYE.y + 0.035],
    ],
    face.browWeight,
  );
  // 0 at the brow's inner end, EYE.x - 0.018, and 1 at its outer end, 0.04 further out, on either
  // side of the face.
  const place = (x: number) => (Math.abs(x) - EYE.x + 0.018) / 0.04;
  return {
    drawing: sign > 0 ? drawing : flipped(drawing),
    ramp: face.brows,
    lift: 0.0012,
    weights: ([x]) => shareOut(rig.bones(side).brow, place(x), 1),
    morphs: {
      // The outer end rises most but the inner one comes along; the inner raise below leaves the
      // outer end where it is.
      [`Brow_Raise_Outer_${side[0]}`]: ([x, y]) => [x, y + mix(0.014, 0.024, place(x))],
      [`Brow_Raise_Inner_${side[0]}`]: ([x, y]) => [x, y + mix(0.018, 0, place(x))],
      [`Brow_Drop_${side[0]}`]: ([x, y]) => [x, y - mix(0.016, 0.004, place(x))],
    },
  };
}

function mouth({ lips, grin }: Face, rig: FaceRig): Decal {
  const middle = (x: number) => roundness(x, MOUTH.width);
  const bounds = (x: number): Spot => {
    // The corners sit 0.0075 above the middle. A grin of 0.02 lifts the middle of this line by
    // 0.005 and drops the lower edge by 0.02 from there, so the mouth opens mostly downwards and
    // stays shut at the corners.
    const line = MOUTH.y + 0.0075 * (x / MOUTH.width) ** 2 + 0.25 * grin * middle(x);
    const lip = 0.0018 * Math.sqrt(middle(x));
    return [line - lip - grin * middle(x) ** 1.5, line + lip];
  };
  const inside = bands("#d9706c", [0.34, "#8c3332"], [0.72, WHITE], [0.93, lips]);
  const corner = (x: number) => ease(0.003, MOUTH.width, x);
  // `corner` is 0 for the other half of the mouth, so each side bends alone. A positive `by` moves
  // the corner up and outwards, a negative one down and inwards: 0.011 gives 0.011 up and 0.0066
  // out.
  const bend = (sign: number, by: number): NonNullable<Decal["morphs"]>[string] => {
    return ([x, y]) => [x + sign * 0.6 * by * corner(sign * x), y + by * corner(sign * x)];
  };
  return {
    drawing: area(-MOUTH.width, MOUTH.width, bounds),
    ramp: grin > 0 ? inside : lips,
    lift: 0.0016,
    weights([x], height) {
      const { lipCorner } = rig.bones(x > 0 ? "Left" : "Right");
      // The place is always 0, so only the first bone of the list takes weight, growing towards
      // the corner.
      const weights = shareOut(lipCorner, 0, corner(Math.abs(x)));
      if (!rig.jaw) return weights;
      // The jaw takes its share from what the head still holds, so the sum stays 1 and the lip
      // corners keep theirs. The lower edge at the middle goes wholly to the jaw, the upper edge
      // not at all. `shareOut` always sets the head, which makes the assertion hold.
      const held = weights.get("Head")!;
      const share = held * (1 - height) * middle(x);
      return weights.set("Head", held - share).set(rig.jaw, share);
    },
    morphs: {
      Mouth_Smile_L: bend(1, 0.011),
      Mouth_Smile_R: bend(-1, 0.011),
      Mouth_Frown_L: bend(1, -0.016),
      Mouth_Frown_R: bend(-1, -0.016),
      // The same falloff as the jaw bone's weight, so the upper edge and the corners stay put.
      Jaw_Open: ([x, y], height) => [x, y - 0.022 * (1 - height) * middle(x)],
    },
  };
}
