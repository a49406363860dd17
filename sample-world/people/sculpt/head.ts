import {
  ball,
  blend,
  cone,
  ease,
  ellipsoid,
  type Field,
  length,
  mirrored,
  outside,
  tube,
  within,
} from "../../figures/fields.ts";
import type { Part } from "../../figures/figure.ts";
import type { Ramp } from "../../figures/palette.ts";
import type { Point } from "../../figures/rig.ts";
import { flowingSkin } from "../../figures/skin.ts";

/** Height of the skull's middle, which is the origin of the head's space. */
export const HEAD_Y = 1.5;
/** Heads are drawn larger than they are sculpted: a face must be read on a phone. */
export const HEAD_SCALE = 1.14;
export const SKULL: Point = [0.124, 0.126, 0.122];
/** The middle of the left eye in the head's space. */
export const EYE = { x: 0.05, y: -0.026 };

export function onHead(field: Field): Field {
  return (x, y, z) => field(x / HEAD_SCALE, (y - HEAD_Y) / HEAD_SCALE, z / HEAD_SCALE);
}

export const HEAD_SKIN = flowingSkin("Head");

export interface HeadShape {
  /** Half the width of the chin, and the radius of the nose. */
  chin: number;
  nose: number;
  /** From 0 to 1. */
  blush: number;
}

/** Skull, cheeks and chin in the head's space: the ground that a face is drawn on. */
export function faceGround({ chin }: HeadShape): Field {
  return blend(
    0.04,
    ellipsoid([0, 0, 0], SKULL),
    ellipsoid([0, -0.058, 0.022], [0.098, 0.06, 0.088]),
    ellipsoid([0, -0.098, 0.05], [chin, 0.024, 0.04]),
  );
}

/** Head and neck. `tone` runs from the skin's colour to that of its blush. */
export function head(shape: HeadShape, tone: Ramp, limbs: number, hair: Field): Part {
  const { nose, blush } = shape;
  const ear = within(
    0.006,
    ellipsoid([0.123, -0.034, -0.004], [0.02, 0.027, 0.017]),
    outside(ball([0.135, -0.033, 0.012], 0.012)),
  );
  const tip = ellipsoid([0, -0.053, 0.115], [1.15 * nose, 0.9 * nose, 1.15 * nose]);
  const neck = cone([0, -0.2, -0.008, 0.035 * limbs], [0, -0.1, -0.008, 0.032 * limbs]);
  const spot = (x: number, y: number, radius: number) => Math.exp(-((length(x, y) / radius) ** 2));
  return {
    shape: onHead(blend(0.011, faceGround(shape), tip, neck, mirrored(ear))),
    ramp: tone,
    paint: onHead((x, y, z) => {
      const cheeks = blush * spot(Math.abs(x) - 0.071, 1.35 * (y + 0.063), 0.026);
      const ears = 0.35 * ease(0.12, 0.14, Math.abs(x));
      return ears + ease(0, 0.04, z) * (cheeks + 0.45 * spot(x, y + 0.052, 0.014));
    }),
    skin: flowingSkin("Spine2", [
      ["Spine2", "Neck", (_x, y) => ease(1.29, 1.34, y)],
      [
        "Neck",
        "Head",
        (x, y, z) => ease(1.33, 1.375, y + 2 * Math.max(0, length(x, z + 0.009) - 0.048)),
      ],
    ]),
    cover: (x, y, z) => hair(x, y, z) + 0.006,
    cell: 0.004,
    triangles: 2600,
    shade: 0.6,
  };
}

export function glasses(colour: string): Part {
  const [radius, wire] = [0.034, 0.0027];
  // The lenses lean back towards the temples.
  const rim: Field = (x, y, z) =>
    length(length(x - EYE.x, 1.06 * (y - EYE.y)) - radius, z - 0.133 + 0.3 * (x - 0.016)) - wire;
  const bridge = cone([0, EYE.y + 0.011, 0.133, wire], [0.017, EYE.y + 0.007, 0.133, wire]);
  const temple = tube([
    [0.084, EYE.y + 0.006, 0.112, wire],
    [0.112, EYE.y + 0.009, 0.074, wire],
    [0.127, EYE.y + 0.016, -0.004, wire],
  ]);
  const shape = onHead(mirrored(blend(0.002, rim, bridge, temple)));
  return { shape, ramp: colour, skin: HEAD_SKIN, cell: 0.0017, triangles: 1000, shade: 0 };
}
