/** Hair in the head's space: a cap over the scalp, and on it locks that are barely blended. */
import { Color, MathUtils } from "three";
import {
  ball,
  blend,
  ease,
  ellipsoid,
  type Field,
  grown,
  type Knot,
  layer,
  length,
  mirrored,
  outside,
  ring,
  tube,
  within,
} from "../../figures/fields.ts";
import type { Part } from "../../figures/figure.ts";
import { createRandom } from "../../random.ts";
import { HEAD_SKIN, onHead, SKULL } from "./head.ts";

export interface Hairdo {
  hair: Field;
  /** A band, a tie or a hat. */
  ornament?: Field;
}

/** Degrees to the left of the nose and above the skull's middle, a radius, and metres off the scalp. */
type Place = readonly [azimuth: number, elevation: number, radius: number, lift?: number];

/**
 * The direction is stretched by the skull's three radii, each widened by the lift. An azimuth of
 * 90 at elevation 0 gives x = 0.124 + lift, 180 the back of the head; negative azimuths lie to the
 * right.
 */
function onScalp([azimuth, elevation, radius, lift = 0]: Place): Knot {
  const [around, up] = [MathUtils.degToRad(azimuth), MathUtils.degToRad(elevation)];
  return [
    Math.sin(around) * Math.cos(up) * (SKULL[0] + lift),
    Math.sin(up) * (SKULL[1] + lift),
    Math.cos(around) * Math.cos(up) * (SKULL[2] + lift),
    radius,
  ];
}

/**
 * The tube's second argument grows with the number of spans, 15 for four places, so that long
 * locks bend as smoothly as short ones.
 */
const lock = (...places: Place[]) => tube(places.map(onScalp), 5 * (places.length - 1));
const several = <T>(count: number, make: (index: number) => T) =>
  Array.from({ length: count }, (_, index) => make(index));

/** Presses locks towards the scalp, so that they are wider than they are thick. */
function combed(...locks: Field[]): Field {
  // The locks are blended before the pressing, so that they are all squeezed as one shape.
  const all = blend(0.004, ...locks);
  return (x, y, z) => {
    const radius = length(x, y, z);
    // A point at radius r is looked up at 1.6 r - 0.0792, which leaves 0.132 in place and
    // magnifies distances from there: 0.148 is looked up at 0.1576, so what stood 0.0256 off now
    // stands 0.016 off. The lower limit of 0.1 keeps the stretch positive near the middle, where
    // it would otherwise turn negative. Dividing by 1.3 makes up for part of the steeper field.
    const stretch = Math.max(0.1, 1.6 - (0.6 * 0.132) / radius);
    return all(x * stretch, y * stretch, z * stretch) / 1.3;
  };
}

/** The line runs from the nape over the ears to the forehead, which it crosses at this height. */
function aboveHairline(forehead: number): Field {
  // Negative above the line, as fields are inside a shape. The line is at -0.1 at the nape, 0 at
  // the ears and `forehead` in front. The factor of 0.6 tempers the field where the line climbs
  // steeply.
  return (_x, y, z) =>
    0.6 * (-0.1 + 0.1 * ease(-0.075, -0.005, z) + forehead * ease(0.03, 0.1, z) - y);
}

/**
 * Larger than the skull and set up and back from it, so the hair is about 0.004 thick at the
 * forehead, 0.013 on top and 0.02 behind.
 */
const DOME = ellipsoid([0, 0.006, -0.008], [0.133, 0.133, 0.134]);
const cap = (forehead = 0.085) => within(0.012, DOME, aboveHairline(forehead));
const sideburns = () =>
  mirrored(lock([72, 24, 0.02], [75, 2, 0.014, -0.002], [76, -17, 0.006, -0.002]));

/** A loose strand before the ear. */
const wisp = () =>
  lock(
    [52, 44, 0.016, 0.004],
    [65, 12, 0.016, 0.008],
    [68, -20, 0.012, 0.008],
    [62, -44, 0.004, 0.018],
  );

/**
 * The fringe parts at about 25 degrees to the left: the locks start there and sweep to one side or
 * the other.
 */
function bob(): Hairdo {
  const fringe = combed(
    lock(
      [24, 62, 0.016, 0.012],
      [0, 43, 0.034, 0.014],
      [-34, 25, 0.029, 0.014],
      [-66, 4, 0.008, 0.012],
    ),
    lock(
      [24, 68, 0.018, 0.014],
      [-26, 52, 0.036, 0.016],
      [-62, 30, 0.028, 0.022],
      [-84, 2, 0.014, 0.024],
    ),
    lock([26, 58, 0.014, 0.012], [18, 40, 0.02, 0.012], [2, 23, 0.005, 0.01]),
    lock(
      [26, 60, 0.016, 0.012],
      [46, 38, 0.028, 0.014],
      [64, 14, 0.02, 0.016],
      [76, -4, 0.01, 0.018],
    ),
  );
  // Ten locks from 76 to 284 degrees, about 23 apart, go round the back and leave the face open
  // between -76 and 76.
  const falls = several(10, (index) => {
    const azimuth = 76 + index * (208 / 9);
    // Below the scalp's widest part the hair hangs free, so these knots are set by height and by
    // distance from the axis instead of by `onScalp`. The ring is a little flatter from front to
    // back and sits slightly behind the middle.
    const hanging = (reach: number, y: number, radius: number): Knot => {
      const around = MathUtils.degToRad(azimuth);
      return [Math.sin(around) * reach, y, Math.cos(around) * reach * 0.93 - 0.006, radius];
    };
    const top = [onScalp([azimuth, 76, 0.014]), onScalp([azimuth, 36, 0.025, -0.002])];
    return tube([
      ...top,
      hanging(0.124, -0.012, 0.029),
      hanging(0.125, -0.072, 0.03),
      hanging(0.106, -0.108, 0.021),
    ]);
  });
  // Fills the space between the hanging locks below the cap. The plane at z = 0.03 keeps it behind
  // the face.
  const filling = within(
    0.03,
    ellipsoid([0, -0.06, -0.014], [0.142, 0.08, 0.132]),
    (_x, _y, z) => z - 0.03,
  );
  return { hair: blend(0.007, cap(0.065), fringe, filling, ...falls) };
}

function tousled(): Hairdo {
  const fringe = several(4, (at) =>
    lock(
      [44 + at * 10, 46 + at * 9, 0.016, 0.008],
      [28 - at * 22, 44 + at * 9, 0.03, 0.026],
      [8 - at * 25, 33 + at * 5, 0.023, 0.028],
      [-10 - at * 25, 20 + at, 0.005, 0.022],
    ),
  );
  const side = several(3, (at) =>
    lock(
      [46 + at * 16, 44 + at * 12, 0.016, 0.01],
      [60 + at * 28, 30 + at * 5, 0.026, 0.016],
      [74 + at * 30, 8, 0.006, 0.016],
    ),
  );
  // The locks at the back end at elevation -30. The easing starts after the third and brings the
  // last one up to 0.
  const back = several(5, (at) =>
    lock(
      [140 + at * 27, 72, 0.018, 0.01],
      [140 + at * 27, 26, 0.03, 0.014],
      [146 + at * 22, -30 + 30 * ease(2.5, 4, at), 0.008, 0.014],
    ),
  );
  // Rises from 0.008 to 0.046 off the scalp. It is blended in outside `combed`, which would press
  // it flat.
  const tuft = lock([150, 72, 0.014, 0.008], [150, 72, 0.011, 0.028], [165, 58, 0.004, 0.046]);
  return { hair: blend(0.005, cap(), combed(...fringe, ...side, ...back, sideburns()), tuft) };
}

function curls(): Hairdo {
  const random = createRandom(7);
  const count = 120;
  const hairline = aboveHairline(0.08);
  // Heights in equal steps and a turn of 137.508 degrees from one to the next spread the ringlets
  // evenly over the whole ball; the first is at asin(119/120), about 83 degrees. The filter then
  // drops those below the hairline or too close to it, so fewer than `count` remain.
  const ringlets = several(count, (index): Knot => {
    const elevation = MathUtils.radToDeg(Math.asin(1 - (2 * index + 1) / count));
    const [x, y, z] = onScalp([index * 137.508, elevation, 0, 0.006 + 0.008 * random()]);
    return [1.06 * x, 0.98 * y + 0.012, z - 0.02, 0.026 + 0.007 * random()];
  }).filter(([x, y, z]) => hairline(x, y, z) < -0.008);
  const mass = blend(0.006, cap(0.07), ...ringlets.map(([x, y, z, r]) => ball([x, y, z], r)));
  // Must enclose the whole mass. The widest ringlets reach about 0.18 from this centre, so 0.19
  // holds them; larger curls need a larger ball.
  const bounds = ball([0, 0.012, -0.02], 0.19);
  // A ring of radius 0.131 in a tilted plane; 0.8 and 0.6 turn the space without stretching it.
  // Halving the distance across the band makes it 0.016 to either side while it stays 0.008 thick.
  const band: Field = (x, y, z) =>
    length(length(x / 1.02, 0.8 * y + 0.6 * z) - 0.131, 0.5 * (0.8 * z - 0.6 * y - 0.04)) - 0.008;
  const bow = mirrored(ellipsoid([0.024, 0, 0], [0.026, 0.017, 0.012]));
  // The bow is moved to (0.062, 0.09, 0.108), left of the middle above the forehead, and turned by
  // about 30 degrees so that its outer end hangs lower.
  const knot: Field = (x, y, z) =>
    bow(0.87 * (x - 0.062) - 0.5 * (y - 0.09), 0.5 * (x - 0.062) + 0.87 * (y - 0.09), z - 0.108);
  return {
    // More than 0.06 away from the ball its distance stands in for that of the mass, which saves
    // going through all the ringlets. The mass is inside the ball, so this never overstates how
    // far it is.
    hair: (x, y, z) => (bounds(x, y, z) > 0.06 ? bounds(x, y, z) : mass(x, y, z)),
    ornament: blend(0.004, within(0.01, band, layer(-0.03, 1)), knot),
  };
}

/** Locks drawn from the hairline back to one place, on both sides. */
function gathered([azimuth, elevation]: readonly [number, number]): Field[] {
  // Ordered along the hairline from the nose to the nape. The callers slice off the first ones
  // where a fringe hangs, so the order matters.
  const roots = [
    [8, 42],
    [38, 36],
    [66, 18],
    [100, 4],
    [135, -26],
    [165, -38],
  ] as const;
  return roots.map(([around, up], index) => {
    // The front locks arch over the head on their way back. For a target of [180, 38] the second
    // root gets (36 + 38) / 2 + 22 = 59 degrees; from the fourth root on nothing is added. A
    // target nearer the front lowers the arch in proportion.
    const halfway = (up + elevation) / 2 + Math.max(0, 36 - 14 * index) * (azimuth / 180);
    return lock(
      [around, up, 0.014, 0.004],
      [(around + azimuth) / 2, halfway, 0.03, 0.007],
      [azimuth, elevation, 0.016, 0.008],
    );
  });
}

/**
 * Everything is built for the left side and mirrored at the end; the first lock of the fringe lies
 * on the middle line and meets its own image there.
 */
function buns(): Hairdo {
  const fringe = several(3, (at) =>
    lock(
      [at * 16, 66, 0.016, 0.008],
      [at * 21, 42, 0.029, 0.016],
      [at * 22, 23 - at, 0.021, 0.012],
      [at * 21, 17 - 2 * at, 0.012, 0.006],
    ),
  );

  // The same direction that `gathered` is given below, so the locks run to the foot of the bun.
  // Move both together.
  const [x, y, z] = onScalp([108, 44, 0, 0.04]);
  // Five smaller balls round a large one, a fifth of a turn (1.257 radians) apart, give the bun
  // its lobes.
  const bun = blend(
    0.004,
    ball([x, y, z], 0.042),
    ...several(5, (at) =>
      ball(
        [
          x + 0.014 * Math.cos(at * 1.257),
          y - 0.013 * Math.cos(at * 1.257),
          z + 0.019 * Math.sin(at * 1.257),
        ],
        0.032,
      ),
    ),
  );
  // The tie sits at 0.86 of the way from the head's middle to the bun's, between scalp and bun,
  // with its axis along that line.
  const tie = ring([0.86 * x, 0.86 * y, 0.86 * z], [x, y, z], 0.036, 0.009);
  const hair = blend(0.005, cap(), combed(...fringe, ...gathered([108, 44]).slice(2)), wisp(), bun);
  return { hair: mirrored(hair), ornament: mirrored(tie) };
}

/**
 * The fringe parts at about 20 degrees to the right, the opposite side from the bob.
 */
function ponytail(): Hairdo {
  const fringe = combed(
    lock(
      [-18, 56, 0.018, 0.016],
      [6, 38, 0.034, 0.02],
      [40, 21, 0.026, 0.018],
      [72, 0, 0.008, 0.012],
    ),
    lock(
      [-18, 62, 0.018, 0.016],
      [24, 56, 0.034, 0.024],
      [62, 34, 0.03, 0.022],
      [96, 8, 0.012, 0.012],
    ),
    lock(
      [-22, 56, 0.016, 0.016],
      [-44, 36, 0.032, 0.02],
      [-68, 12, 0.022, 0.016],
      [-84, 0, 0.008, 0.012],
    ),
  );
  // Both strands start at one point on the middle line, near where the gathered locks end at [180,
  // 38], and part by `x` on the way down. Their ends differ in height so that the tail does not
  // finish in one blunt tip.
  const strand = (x: number, end: number) =>
    tube([
      [0, 0.085, -0.11, 0.018],
      [0.5 * x, 0.108, -0.16, 0.026],
      [x, 0.05, -0.2, 0.031],
      [x, -0.04, -0.186, 0.025],
      [0.3 * x, end, -0.19, 0.005],
    ]);
  const tail = blend(0.005, strand(0.016, -0.09), strand(-0.016, -0.105));
  // Placed on the strands just behind their start, with the axis pointing back and up along the
  // tail.
  const tie = ring([0, 0.096, -0.13], [0, 0.6, -0.8], 0.027, 0.01);
  return {
    hair: blend(
      0.005,
      cap(),
      fringe,
      mirrored(combed(...gathered([180, 38]).slice(1), wisp())),
      tail,
    ),
    ornament: tie,
  };
}

function bearded(): Hairdo {
  const swept = several(4, (at) =>
    lock(
      [46 + at * 16, 42 + at * 8, 0.016, 0.008],
      [8 - at * 14, 46 + at * 12, 0.032, 0.022],
      [-44 - at * 22, 38 + at * 6, 0.03, 0.018],
      [-86 - at * 20, 14 + at * 2, 0.012, 0.012],
    ),
  );
  const side = several(2, (at) =>
    lock(
      [52 + 14 * at, 36 + 10 * at, 0.014, 0.008],
      [92 + 14 * at, 24 + 18 * at, 0.028, 0.014],
      [140 + 20 * at, 4 * at, 0.014, 0.008],
    ),
  );
  // From beside the ear down to the chin. The last knot lies at x = 0, so the mirrored halves join
  // there.
  const jaw = tube([
    [0.117, 0, 0.024, 0.012],
    [0.106, -0.056, 0.032, 0.019],
    [0.07, -0.096, 0.056, 0.03],
    [0, -0.118, 0.074, 0.036],
  ]);
  // The ellipsoid taken out leaves the mouth free: it spans 0.034 to either side and from -0.096
  // to -0.048, around the mouth at -0.081.
  const beard = within(
    0.01,
    blend(0.02, mirrored(jaw), ellipsoid([0, -0.1, 0.06], [0.07, 0.05, 0.058])),
    outside(ellipsoid([0, -0.072, 0.125], [0.034, 0.024, 0.06])),
  );
  // Runs across the opening in the beard, so it has to be added after that has been cut.
  const moustache = tube([
    [0.006, -0.066, 0.118, 0.0075],
    [0.024, -0.066, 0.114, 0.0095],
    [0.046, -0.074, 0.102, 0.008],
  ]);
  const crown = blend(0.005, cap(), combed(...swept, ...side));
  return { hair: blend(0.006, crown, beard, mirrored(moustache)) };
}

function beanie(): Hairdo {
  /** The hat sits on the back of the head; in its own space, its edge is level at height 0. */
  const worn =
    (field: Field): Field =>
    (x, y, z) =>
      field(x, 0.93 * (y - 0.026) - 0.37 * z, 0.93 * z + 0.37 * (y - 0.026) + 0.012);
  const crown = within(0.01, ellipsoid([0, 0, 0], [0.136, 0.138, 0.138]), layer(0, 1));
  // A band 0.131 from the axis that narrows upwards, 0.013 thick to either side. It is straight
  // for 0.012 above and below height 0.02 and rounded beyond, so it reaches just under the crown's
  // edge at 0.
  const brim: Field = (x, y, z) =>
    length(length(x, z) - 0.131 + 0.16 * (y - 0.02), Math.max(0, Math.abs(y - 0.02) - 0.012)) -
    0.013;
  const tufts = several(5, (at) =>
    lock(
      [46 - at * 23, 42, 0.018, 0],
      [40 - at * 23, 29, 0.022, 0.008],
      [28 - at * 23, 17 - Math.abs(at - 2), 0.005, 0.012],
    ),
  );
  return {
    hair: blend(0.005, cap(), combed(...tufts, sideburns())),
    ornament: worn(blend(0.002, crown, brim)),
  };
}

/**
 * Functions, not finished shapes: a style is built only when `hairParts` asks for it, and anew
 * each time. The keys are the values that `Hair.style` accepts.
 */
const HAIRDOS = { bob, tousled, curls, buns, ponytail, bearded, beanie };

export interface Hair {
  style: keyof typeof HAIRDOS;
  /** At the nape, and where the light falls on top. */
  dark: string;
  light: string;
  ornament?: string;
}

/** The hair, and after it its ornament. */
export function hairParts({ style, dark, light, ornament: colour = dark }: Hair): Part[] {
  const { hair, ornament } = HAIRDOS[style]();
  // Without an ornament the constant 1 stands for a shape that is far away everywhere, so the
  // skull alone counts.
  const covers = blend(0, ellipsoid([0, 0, 0], SKULL), ornament ?? (() => 1));
  // Brighter than `light`, for the top of the ramp; a channel that passes full brightness is cut
  // off there.
  const sheen = `#${new Color(light).multiplyScalar(1.45).getHexString()}`;
  const common = { skin: HEAD_SKIN, cell: 0.0035 };
  const parts: Part[] = [
    {
      ...common,
      shape: onHead(hair),
      ramp: [
        [0, dark],
        [0.8, light],
        [1, sheen],
      ],
      paint: onHead((x, y, z) => {
        // The sine of the elevation, from -1 below to 1 on top. The bump at 0.66, about 41 degrees
        // up, lifts the paint to nearly 1, the sheen, while the crown gets 0.75 and stays just
        // short of `light`. The highlight is therefore a band round the head.
        const rise = y / length(x, y, z);
        return 0.75 * ease(-0.6, 0.7, rise) + 0.25 * Math.exp(-(((rise - 0.66) / 0.13) ** 2));
      }),
      cover: onHead(grown(covers, -0.004)),
      triangles: 5400,
    },
  ];
  if (ornament)
    parts.push({ ...common, shape: onHead(ornament), ramp: colour, triangles: 1300, shade: 0.6 });
  return parts;
}
