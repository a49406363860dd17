/** What people wear above the waist. The first part of each garment is its body. */
import {
  ball,
  blend,
  ease,
  ellipsoid,
  type Field,
  frontOf,
  grown,
  type Knot,
  layer,
  length,
  mirrored,
  mix,
  outside,
  tube,
  within,
} from "../../figures/fields.ts";
import type { Part } from "../../figures/figure.ts";
import { bands, type Ramp, type Stop } from "../../figures/palette.ts";
import { flowingSkin } from "../../figures/skin.ts";
import { UPPER_ARM } from "../skeleton.ts";
import { type Body, joinArms, WRIST } from "./body.ts";

export interface Knit {
  colour: string;
  /** Cuffs, hem and collar. */
  trim: string;
  /** Heights from 0 at the hem to 1 at the neck where the colour changes. */
  stripes?: Stop[];
}

const HEM = 0.85;
/**
 * Collars and hoods follow this one bone, without the handovers of the body's own skin.
 */
const CHEST_SKIN = flowingSkin("Spine2");
/** Where sleeves end, from the shoulder joint. */
export const SLEEVE = { short: 0.13, long: WRIST - 0.008 };

/**
 * Negative, and so inside, where z is positive. It keeps a region from reaching round to the back.
 */
export const inFront: Field = (_x, _y, z) => -z;

/** A small piece that moves with the body. */
export function detail(body: Body, shape: Field, ramp: Ramp, triangles = 300): Part {
  return { shape, ramp, skin: body.skin, cell: 0.003, triangles, shade: 0.6 };
}

/** A second layer of cloth on the part of a garment that lies in a region. */
export function sewnOn(
  body: Body,
  ground: Field,
  region: Field,
  ramp: Ramp,
  triangles = 500,
): Part {
  // The region sets only the outline. Nothing here hollows the patch, so it is solid down through
  // the ground, from 7 mm above its surface.
  const shape = within(0.005, grown(ground, 0.007), region);
  return { ...detail(body, shape, ramp, triangles), cell: 0.004, cover: grown(ground, -0.004) };
}

export function buttons(
  body: Body,
  ground: Field,
  spots: [number, number][],
  colour: string,
): Part {
  // Callers give only x and y, and the depth comes from the front of the ground, which should be
  // the cloth that the buttons sit on.
  const each = spots.map(([x, y]) => ellipsoid(frontOf(ground, x, y), [0.009, 0.009, 0.005]));
  return detail(body, blend(0, ...each), colour, 70 * spots.length);
}

/** A ring around the foot of the neck, lower in front. */
function collar({ build }: Body, colour: string, height: number, thickness: number): Part {
  // The ring's inner edge stays at 0.036 * limbs less a tenth of the thickness, so a thicker
  // collar grows outwards and not into the neck.
  const radius = 0.036 * build.limbs + 0.9 * thickness;
  const shape: Field = (x, y, z) => {
    // The band's middle sinks by a quarter of z: 0.05 to the front it is 0.0125 lower. Clamping
    // the rise at 0 below rounds the upper and lower edges.
    const rise = Math.abs(y - 1.316 - height / 2 + 0.25 * z) - height / 2;
    return length(Math.max(0, rise), length(x, z + 0.008) - radius) - thickness;
  };
  return { shape, ramp: colour, skin: CHEST_SKIN, cell: 0.003, triangles: 600, shade: 0.6 };
}

function longSleeves(body: Body): Field {
  const { limbs } = body.build;
  // Knots run along the arm from the shoulder joint, each with its radius last. The cloth widens
  // to 0.043 just before the cuff of 0.0285, which makes it look gathered. These two radii don't
  // grow with the limbs.
  const sleeve = tube([
    [0.01, -0.008, 0, 0.037 * limbs + 0.007],
    [0.12, -0.003, 0, 0.036 * limbs + 0.012],
    [UPPER_ARM, -0.002, 0, 0.032 * limbs + 0.014],
    [WRIST - 0.085, 0, 0, 0.043],
  ]);
  const cuff = within(
    0.01,
    (_x, y, z) => length(y, z) - 0.0285,
    (x) => Math.abs(x - SLEEVE.long + 0.035) - 0.035,
  );
  return body.onArms(blend(0.008, sleeve, cuff));
}

/** Loose over the trunk and gathered into a ribbed hem. */
function knitTrunk({ looseTrunk }: Body, slack: number): Field {
  // The slack is full up to 1.1 and falls to 55 % at 1.28: 0.017 becomes about 0.009 near the
  // shoulders.
  const cloth: Field = (x, y, z) => looseTrunk(x, y, z) - slack * mix(1, 0.55, ease(1.1, 1.28, y));
  // The ribbing is 7 mm tighter than the cloth and overlaps it from 0.878 to 0.91, so the two join
  // and the cloth bulges over the hem.
  return blend(
    0.005,
    within(0.035, cloth, layer(HEM + 0.028, 2)),
    within(0.012, grown(looseTrunk, slack - 0.007), layer(HEM, HEM + 0.06)),
  );
}

/** From 0 at hem and cuffs to 1 at the neck, level across body and hanging sleeves. */
function knitHeight(body: Body): Field {
  const alongArm = body.onArms((x) => x);
  return (x, y, z) => {
    const onArm = ease(0.2, 0.8, body.armShare(x, y, z));
    // On the trunk 0.48 above the hem counts as 1, so y = 1.09 gives 0.5. Along the arm the
    // distance from the cuff takes the place of height, and the arm's share fades one into the
    // other.
    return mix(y - HEM, (SLEEVE.long - alongArm(x, y, z)) * 0.95, onArm) / 0.48;
  };
}

function garment(body: Body, shape: Field, ramp: Ramp, paint?: Field): Part {
  return { shape, ramp, paint, skin: body.skin, cell: 0.005, triangles: 5600 };
}

function pullover(body: Body, { colour, trim, stripes = [] }: Knit): Part {
  const shape = joinArms(knitTrunk(body, 0.017), longSleeves(body));
  // Trim reaches up to 0.078 * 0.48, or about 0.037 above the hem.
  return garment(body, shape, bands(trim, [0.078, colour], ...stripes), knitHeight(body));
}

export function rollNeck(body: Body, knit: Knit): Part[] {
  return [pullover(body, knit), collar(body, knit.trim, 0.016, 0.015)];
}

export function hoodie(body: Body, knit: Knit, cord: string): Part[] {
  // Needs the same slack as in pullover, or cord and pocket would float above the knit or sink
  // into it.
  const trunk = knitTrunk(body, 0.017);
  const rim = tube([
    [0, 1.28, 0.06, 0.012],
    [0.052, 1.306, 0.034, 0.02],
    [0.076, 1.318, -0.03, 0.025],
    [0, 1.32, -0.092, 0.027],
  ]);
  const bag = ellipsoid([0, 1.255, -0.094], [0.095, 0.08, 0.042]);
  const hood = mirrored(blend(0.012, rim, bag));
  const string = tube(
    [1.275, 1.235, 1.195, 1.16].map((y): Knot => [...frontOf(trunk, 0.026, y, 0.003), 0.004]),
  );
  // The pocket narrows upwards: half its width is 0.1 at y = 0.93 and 0.062 at the top. The factor
  // 0.9 offsets the slant, so that the field still grows about as fast as distance.
  const pocket = within(
    0.015,
    layer(0.915, 1.025),
    inFront,
    (x, y) => 0.9 * (Math.abs(x) - 0.1 + 0.4 * (y - 0.93)),
  );
  return [
    pullover(body, knit),
    { shape: hood, ramp: knit.trim, skin: CHEST_SKIN, cell: 0.004, triangles: 1000, shade: 0.7 },
    detail(body, mirrored(string), cord),
    sewnOn(body, trunk, pocket, knit.trim),
  ];
}

export const shirtTrunk = (body: Body) => grown(body.trunk, 0.006);

/** Tucked in, it ends above the waistband's lower edge. */
export function teeShirt(body: Body, knit: Knit, tucked = false): Part[] {
  const { colour, trim, stripes = [] } = knit;
  // The sleeves stand off the arm by 6 mm at the top and 13 mm lower down, so they seem to hang.
  const sleeves = within(
    0.008,
    (x, y, z) => body.arms(x, y, z) - mix(0.006, 0.013, ease(1.24, 1.13, y)),
    body.onArms((x) => x - SLEEVE.short),
  );
  const cloth = tucked ? shirtTrunk(body) : grown(body.looseTrunk, 0.011);
  const shape = joinArms(within(0.012, cloth, layer(tucked ? 0.95 : HEM, 2)), sleeves);
  const part = garment(body, shape, bands(colour, ...stripes), knitHeight(body));
  return [{ ...part, triangles: 3400 }, collar(body, trim, 0.004, 0.011)];
}

/** A knitted jacket over a shirt, open down to a height, below which it is buttoned. */
export function cardigan(body: Body, knit: Knit, shirt: Knit, closesAt: number): Part[] {
  const whole = knitTrunk(body, 0.02);
  // Negative below closesAt, where no x can lie in the gap, so the front is closed there. Above it
  // the gap widens: 0.1 higher its half is 0.026, and from about 0.19 on it stays at 0.05.
  const halfGap = (y: number) => Math.min(0.05, 0.26 * (y - closesAt));
  const opening = within(
    0.01,
    (x, y) => Math.abs(x) - halfGap(y),
    (_x, _y, z) => -0.02 - z,
  );
  const shape = joinArms(within(0.008, whole, outside(opening)), longSleeves(body));
  const height = knitHeight(body);
  const fromEdge: Field = (x, y, z) => {
    // Dividing by 0.28 sets the width of the button band: with the colour change at 0.31 / 4, trim
    // ends about 0.022 from the edge. The floor of -0.008 keeps a band of about 0.014 on either
    // side where the front is closed, and the z term leaves the back without one.
    const placket = Math.max(Math.abs(x) - Math.max(-0.008, halfGap(y)), -0.02 - z) / 0.28;
    return Math.min(0.25, height(x, y, z), placket);
  };
  // Only a trunk without sleeves, closer to the body than the knit at every height and ending 12
  // mm above its hem.
  const under = within(
    0.01,
    (x, y, z) => body.looseTrunk(x, y, z) - mix(0.01, 0.003, ease(1, 1.2, y)),
    layer(HEM + 0.012, 2),
  );
  // With closesAt at the hem or below, the jacket is open all the way and gets no buttons. For
  // 1.05 they sit at 1.025, 0.975 and 0.925.
  const heights = closesAt > HEM ? [0.025, 0.075, 0.125].map((down) => closesAt - down) : [];
  const pockets = mirrored(
    within(0.014, layer(0.915, 0.99), inFront, (x) => Math.abs(x - 0.102) - 0.03),
  );
  return [
    garment(body, shape, bands(knit.trim, [0.31, knit.colour]), (x, y, z) => 4 * fromEdge(x, y, z)),
    {
      ...garment(
        body,
        under,
        bands(shirt.colour, ...(shirt.stripes ?? [])),
        (_x, y) => (y - HEM) / 0.48,
      ),
      cover: grown(shape, -0.006),
      triangles: 800,
    },
    collar(body, shirt.trim, 0.004, 0.01),
    sewnOn(body, whole, pockets, knit.trim),
    ...(heights.length > 0
      ? [
          buttons(
            body,
            whole,
            heights.map((y) => [0, y]),
            shirt.colour,
          ),
        ]
      : []),
  ];
}

/** A short sports top whose straps meet between the shoulder blades. */
export function cropTop(body: Body, { colour, trim }: Knit): Part[] {
  const neckline = ellipsoid([0, 1.32, 0.045], [0.056, 0.095, 0.12]);
  const armholes: Field = (x, y, z) => {
    // Half the width of the top at the shoulders: 0.092 in front, but 0.062 at the back, which
    // draws the straps together there.
    const strap = mix(0.062, 0.092, ease(-0.07, -0.02, z));
    return 0.7 * (Math.abs(x) - mix(0.16, strap, ease(1.09, 1.21, y)));
  };
  const region = within(
    0.01,
    layer(1.025, 2),
    armholes,
    outside(neckline),
    outside(ball([0, 1.34, -0.02], 0.06)),
  );
  const part = sewnOn(body, body.trunk, region, bands(trim, [0.3, colour]), 2400);
  // Paint reaches 0.3, where trim gives way to colour, 0.025 above the lower edge.
  return [{ ...part, paint: (_x, y) => (y - 1.025) * 12 }];
}
