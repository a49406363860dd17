/** Trousers and shoes. */
import {
  blend,
  cone,
  ease,
  ellipsoid,
  type Field,
  frontOf,
  grown,
  layer,
  length,
  mirrored,
  mix,
  moved,
  tube,
  within,
} from "../../figures/fields.ts";
import type { Part } from "../../figures/figure.ts";
import { bands } from "../../figures/palette.ts";
import { HEIGHTS, LEG_X } from "../skeleton.ts";
import type { Body } from "./body.ts";
import { buttons, detail, inFront, sewnOn, shirtTrunk } from "./tops.ts";

export interface Trousers {
  colour: string;
  /** Turn-ups, cuffs and waistband. */
  trim: string;
  /**
   * `end` is the height of the lower edge of the cuff; the cloth of the leg begins near the cuff's
   * upper edge, BAND higher.
   */
  cut: keyof typeof CUTS;
}

/** The legs' radii at knee and calf, where they end, and the radius of the band there. */
const CUTS = {
  straight: { knee: 0.064, calf: 0.058, end: 0.105, band: 0.059 },
  wide: { knee: 0.069, calf: 0.067, end: 0.125, band: 0.071 },
  joggers: { knee: 0.066, calf: 0.06, end: 0.105, band: 0.04 },
};
/**
 * The height of a cuff.
 */
const BAND = 0.042;
/** Heights of the waistband's upper and lower edge. */
const WAISTLINE = 0.965;
const WAISTBAND = 0.933;

export function trousers(body: Body, { colour, trim, cut }: Trousers): Part {
  const { knee, calf, end, band } = CUTS[cut];
  // Limbs of 1 give 0.077, limbs of 1.2 give 0.087. The socket moves inwards by the same amount,
  // so the outer side of the thigh stays 0.005 inside the hip.
  const thigh = 0.077 + 0.05 * (body.build.limbs - 1);
  const socket = body.build.hip - thigh - 0.005;
  // Only the left leg; `hips` mirrors it. The lowest radius is the smaller of two, so that the leg
  // narrows into a tight cuff but never flares towards a wide one: 0.048 for joggers, 0.054 for
  // straight legs.
  const leg = tube([
    [socket, 0.84, 0, thigh + 0.009],
    [mix(LEG_X, socket, 0.5), 0.69, 0.003, thigh],
    [LEG_X, HEIGHTS.knee, 0.008, knee],
    [LEG_X, 0.3, -0.001, calf],
    [LEG_X, end + BAND + 0.01, 0, Math.min(calf - 0.004, band + 0.008)],
  ]);
  // Keeps the leg to the left of x = 0.006, which leaves a gap of 0.012 between the legs. From
  // 0.72 to 0.82 the limit moves 0.05 across the middle, so that the halves overlap and join.
  const apart: Field = (x, y) => 0.006 - x - 0.05 * ease(0.72, 0.82, y);
  const cuff = within(0.012, (x, _y, z) => length(x - LEG_X, z) - band, layer(end, end + BAND));
  // The leg starts 0.01 below the cuff's upper edge, so the two overlap.
  const legs = blend(0.004, within(0.012, leg, apart, layer(end + BAND - 0.01, 2)), cuff);
  const seat = within(
    0.03,
    body.trunk,
    ellipsoid([0, 0.97, -0.014], [0.27, 0.21, 0.165]),
    layer(0, 1.1),
  );
  // Thighs may swell below the hem of a top, never under it.
  const outline: Field = (x, y, z) => body.trunk(x, y, z) - mix(0.004, 0.04, ease(0.86, 0.66, y));
  const hips = within(
    0.008,
    blend(0.028, mirrored(legs), grown(seat, 0.004)),
    outline,
    layer(0, WAISTLINE),
  );
  // Grown by 0.006 against 0.004 for the seat, so the band stands out from the cloth.
  const waistband = within(0.008, grown(body.trunk, 0.006), layer(WAISTBAND, WAISTLINE));
  return {
    shape: blend(0.002, hips, waistband),
    ramp: bands(trim, [0.5, colour]),
    // Above 0.5 between cuff and waistband, below it in either, so one ramp colours both bands.
    // For straight legs a height of 0.5 gives 5.4, the colour, and 0.95 gives 0.26, the trim.
    paint: (_x, y) => 0.5 + 14 * Math.min(y - end - BAND - 0.001, WAISTBAND - y),
    skin: body.skin,
    cell: 0.006,
    triangles: 3000,
  };
}

/** Wide trousers with a bib and straps, over a shirt that is tucked in. */
export function dungarees(body: Body, cloth: Omit<Trousers, "cut">, button: string): Part[] {
  const shirt = shirtTrunk(body);
  // At 0.8 the bib's cloth lies 0.022 inside the shirt and at 0.99 it is 0.007 outside, so it
  // comes up from within the trousers without a ledge.
  const top: Field = (x, y, z) => shirt(x, y, z) - mix(-0.022, 0.007, ease(0.8, 0.99, y));
  const bib: Field = (x, y, z) => {
    // From 0.2 to either side at the waist it narrows to 0.088 in front and 0.07 behind at 1.06.
    const halfWidth = mix(0.2, z > 0 ? 0.088 : 0.07, ease(0.93, 1.06, y));
    return Math.max(0.6 * (Math.abs(x) - halfWidth), y - 1.15);
  };
  // Starts at 1.1, while the bib reaches up to 1.15, so the two overlap. The straps lie closer
  // together on the back than in front.
  const strap: Field = (x, y, z) =>
    Math.max(1.1 - y, Math.abs(x - mix(0.052, 0.072, ease(-0.1, -0.02, z))) - 0.015);
  const upper = within(0.005, top, blend(0.008, bib, mirrored(strap)), layer(0.84, 2));
  const pocket = within(0.02, layer(1.035, 1.11), inFront, (x) => Math.abs(x) - 0.045);
  const legs = trousers(body, { ...cloth, cut: "wide" });
  return [
    {
      ...legs,
      shape: blend(0.008, within(0.02, legs.shape, layer(0, WAISTBAND)), upper),
      // The height is capped at the knee, so the paint never reaches the waistband's trim and only
      // the cuffs keep it.
      paint: (x, y, z) => legs.paint!(x, Math.min(y, HEIGHTS.knee), z),
      cover: within(0, grown(shirt, -0.004), layer(WAISTLINE, 2)),
      cell: 0.005,
      triangles: 5400,
    },
    sewnOn(body, grown(top, -0.002), pocket, cloth.trim, 300),
    buttons(
      body,
      top,
      [
        [0.07, 1.138],
        [-0.07, 1.138],
      ],
      button,
    ),
  ];
}

export interface Shoes {
  upper: string;
  sole: string;
  socks: string;
  /** Slippers have none. */
  laces?: string;
}

export function shoes(body: Body, { upper, sole, socks, laces }: Shoes): Part[] {
  // Modelled about x = 0; `pair` moves it under the left leg and mirrors it. What is added to a
  // shoe has to go through `pair` too.
  const last = blend(
    0.035,
    ellipsoid([0, 0.028, 0.09], [0.046, 0.036, 0.076]),
    cone([0, 0.048, -0.016, 0.039], [0, 0.046, 0.036, 0.036]),
  );
  // The outline is taken at the one height of 0.034 and 0.004 wider, so the sole has upright sides
  // whatever the curve of the shoe above.
  const welt = within(0.008, (x, _y, z) => last(x, 0.034, z) - 0.004, layer(0, 0.024));
  const ankle = cone([0, 0.07, -0.004, 0.03], [0, 0.18, -0.002, 0.032]);
  const pair = (shape: Field) => mirrored(moved(shape, [LEG_X, 0, 0]));
  const shoe: Part = {
    shape: pair(blend(0.003, within(0.008, last, layer(0.004, 0.088)), welt, ankle)),
    ramp: bands(sole, [0.25, upper], [0.89, socks]),
    // Scaled so that the bands change at heights of 0.025, just above the welt, and 0.089, just
    // above the shoe's upper edge.
    paint: (_x, y) => 10 * y,
    skin: body.skin,
    cell: 0.004,
    triangles: 1500,
    shade: 0.7,
  };
  if (!laces) return [shoe];
  // `frontOf` looks for the surface along the third axis. With y and z exchanged that axis is the
  // height, so it finds the top of the shoe on which each lace lies.
  const fromAbove: Field = (x, y, z) => last(x, z, y);
  const bars = [0.048, 0.066, 0.084].map((z) => {
    const [, , y] = frontOf(fromAbove, 0.008, z);
    return cone([-0.017, y, z, 0.0042], [0.017, y, z, 0.0042]);
  });
  return [shoe, detail(body, pair(blend(0, ...bars)), laces, 300)];
}
