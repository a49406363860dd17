/** The head and all that it carries, drawn in head radii from its middle. */
import {
  area,
  type Drawing,
  flipped,
  layDecal,
  roundness,
  type Spot,
  stroke,
} from "../../figures/decals.ts";
import {
  blend,
  clamp,
  cone,
  ease,
  ellipsoid,
  type Field,
  grown,
  mirrored,
  outside,
  within,
} from "../../figures/fields.ts";
import type { Part, Sheet } from "../../figures/figure.ts";
import { flowingSkin, type Weights } from "../../figures/skin.ts";
import type { Anatomy, Build } from "../anatomy.ts";
import { BARE } from "../coat/markings.ts";

/**
 * In head radii, below the middle of the head.
 */
export const MUZZLE_Y = -0.3;

/** The middle of the left eye. */
export const eyeSpot = ({ species }: Build): Spot =>
  species === "cat" ? [0.43, 0.03] : [0.41, 0.17];
/** Radians about the middle of the head that take the top of an eye to its bottom. */
export const lidAngle = ({ eyes }: Build) => 2.75 * eyes;

/**
 * Drawn for the left side, where x is positive, and mirrored at the end. Jowls both lower and
 * deepen the sides of the snout.
 */
export function skullShape({ species, cheeks, muzzle, fluff }: Build): Field {
  const { reach, girth, jowls } = muzzle;
  const tufts = [
    cone([0.6 * cheeks, -0.15, 0, 0.36], [cheeks + 0.16 * fluff + 0.03, -0.26, -0.1, 0.07]),
    cone([0.55 * cheeks, -0.38, 0, 0.33], [cheeks + 0.1 * fluff - 0.04, -0.58, -0.08, 0.07]),
  ];
  const cranium = blend(
    0.25,
    ellipsoid([0, 0.06, 0], [species === "cat" ? 0.98 : 0.9, 0.83, 0.86]),
    ellipsoid([0, -0.28, 0.06], [cheeks, 0.55, 0.72]),
  );
  const snout = blend(
    0.3 * girth,
    cone(
      [0, MUZZLE_Y + 0.04, 0.45, 1.25 * girth],
      [0, MUZZLE_Y + 0.08 * girth, reach, 0.85 * girth],
    ),
    ellipsoid(
      [0.48 * girth, MUZZLE_Y - 0.28 * girth - jowls, reach + 0.05 * girth],
      [0.74 * girth, 0.66 * girth + jowls, 0.98 * girth],
    ),
  );
  // Cranium and snout melt together widely, but the tufts are joined with a narrow blend so that
  // they remain separate points.
  return mirrored(blend(0.06, blend(0.5 * girth, cranium, snout), ...(fluff > 0.2 ? tufts : [])));
}

export function jawShape({ species, muzzle: { reach, girth, jowls } }: Build): Field {
  // Follows the lower side of the snout, jowls included. With a girth of 0.3 and no jowls this is
  // -0.546.
  const y = MUZZLE_Y - 0.82 * girth - jowls;
  // A cat's chin hides it until it opens.
  const end = reach + (species === "cat" ? -0.08 : 0.02 * girth);
  return cone([0, y + 0.05, 0.3, 1.05 * girth], [0, y, end, 0.66 * girth]);
}

/** A shape pressed thin along z, about the plane z = `at`. */
const pressed =
  (shape: Field, at: number, by: number): Field =>
  (x, y, z) =>
    shape(x, y, (z - at) * by) / Math.sqrt(by);

/** The hollow of the left ear, if it stands. */
export function earHollow({ ears: { length, width } }: Build): Field {
  // Pressing also moves the cone: its root at z = 0.34 ends up at 0.06 + 0.34 / 1.35, about 0.31.
  // That puts the hollow in front of the ear's shell, whose plane is 0.06, so it opens forwards.
  return pressed(
    cone([0.56, 0.68, 0.34, 0.66 * width], [0.54 + 0.27 * length, 0.42 + 0.9 * length, 0.15, 0.04]),
    0.06,
    1.35,
  );
}

function earShape(build: Build): Field {
  const { kind, length, width } = build.ears;
  if (kind === "pricked") {
    const shell = pressed(
      cone([0.52, 0.5, 0, width], [0.55 + 0.3 * length, 0.5 + length, 0, 0.075]),
      0.06,
      1.6,
    );
    // Cuts the hollow out of the shell, which leaves a cupped ear with a rim.
    return within(0.06, shell, outside(earHollow(build)));
  }
  if (kind === "folded") {
    const base = pressed(cone([0.55, 0.5, 0, width], [0.8, 0.86, 0.1, 0.62 * width]), 0, 1.5);
    const flap = cone(
      [0.84, 0.84, 0, 0.72 * width],
      [0.92 + 0.3 * length, 0.84 - 0.8 * length, 0, 0.075],
    );
    // The plane of the flap depends on the height, so it is pressed anew for each place. It moves
    // from 0.2 at the fold, y = 0.86, to 0.34 at y = 0.46, which tips the flap forwards as it
    // falls.
    return blend(0.08, base, (x, y, z) => pressed(flap, 0.2 + 0.35 * (0.86 - y), 2)(x, y, z));
  }
  // Drawn about x = 0, then shifted out to the side of the head by `hanging`.
  const flap = blend(
    0.2,
    cone([0, 0.62, 0, 0.55 * width], [0, 0.62 - 0.55 * length, 0.1, width]),
    cone([0, 0.62 - 0.55 * length, 0.1, 0.9 * width], [0, 0.7 - length, 0.2, 0.45 * width]),
  );
  // The flap rolls over the side of the head, and its front edge lies closer to the cheek.
  const hanging: Field = (x, y, z) => {
    // For z = 0 the flap's middle lies at `cheeks` - 0.3 where y is 0.8, and swings out to
    // `cheeks` + 0.2 at y = -0.1.
    const side = build.cheeks + 0.2 - 0.5 * clamp((y + 0.1) / 0.9) ** 2 - 0.35 * z;
    // Stretching x by 2.4 makes the flap thin. It also inflates the distances, which the division
    // brings back down.
    return flap((x - side) * 2.4, y, z) / 2.2;
  };
  return blend(0.15, hanging, cone([0.5, 0.6, 0, 0.17], [0.8, 0.6, 0, 0.15]));
}

function noseShape({ species, muzzle: { reach, girth } }: Build): Field {
  const size = (species === "cat" ? 0.45 : 0.56) * girth;
  const [y, z] = [MUZZLE_Y + 0.5 * girth, reach + 0.74 * girth];
  return blend(
    0.5 * size,
    ellipsoid([0, y + 0.1 * size, z], [1.1 * size, 0.55 * size, 0.65 * size]),
    ellipsoid([0, y - 0.3 * size, z + 0.15 * size], [0.45 * size, 0.5 * size, 0.48 * size]),
  );
}

function placed({ head, skull }: Anatomy, shape: Field): Field {
  // The place is turned into head radii for the shape, and the distance it returns is turned back
  // into the anatomy's units. Without the factor in front, blends and cell sizes would not match
  // those of the body. The skull lies on the midline, so x needs no shift.
  return (x, y, z) => head * shape(x / head, (y - skull[1]) / head, (z - skull[2]) / head);
}

export function headParts(anatomy: Anatomy): Part[] {
  const { head, muzzle } = anatomy;
  const { reach, girth, jowls } = muzzle;
  const part = (
    material: string,
    shape: Field,
    bone: string,
    cell: number,
    triangles: number,
  ): Part => {
    return {
      material,
      shape: placed(anatomy, shape),
      skin: flowingSkin(bone),
      ramp: BARE,
      cell: cell * head,
      triangles,
      shade: 0.5,
    };
  };
  const tongue = ellipsoid(
    [0, MUZZLE_Y - 0.26 * girth - jowls, reach - 0.45 * girth],
    [0.46 * girth, 0.17 * girth, 1.05 * girth],
  );
  // Kept by name because the ears need its placed shape, both for their skin and for their cover.
  const skull = part("head", skullShape(anatomy), "head", 0.045, 2400);
  // Both ears are one part. Their skin passes from the head to `ear_l` as it leaves the skull, and
  // then everything at negative x is given over to `ear_r`.
  return [
    skull,
    { ...part("jaw", jawShape(anatomy), "jaw", 0.04, 300), shade: 0.25 },
    { ...part("trim", tongue, "tongue", 0.07 * girth, 120), ramp: "#f58a96", shade: 0 },
    { ...part("nose", noseShape(anatomy), "head", 0.07 * girth, 160), shade: 0 },
    {
      ...part("ear", mirrored(earShape(anatomy)), "ear_l", 0.04, 1200),
      skin: flowingSkin("head", [
        ["head", "ear_l", (x, y, z) => ease(-0.05 * head, 0.25 * head, skull.shape(x, y, z))],
        ["ear_l", "ear_r", (x) => Number(x < 0)],
      ]),
      cover: grown(skull.shape, -0.15 * head),
    },
  ];
}

/** A thin line that the jaw draws open: a cat's own jaw is too short to show a mouth. */
function catMouth({ head, skull }: Anatomy, ground: Field): Sheet {
  const [half, y] = [0.12 * head, skull[1] + (MUZZLE_Y - 0.1) * head];
  return layDecal(ground, {
    material: "mouth",
    drawing: area(-half, half, (x) => {
      // The line rises by 0.045 head radii towards the middle and is level in its outer halves.
      const lip = y + 0.045 * head * ease(0.5 * half, 0, Math.abs(x));
      return [lip - 0.012 * head, lip];
    }),
    ramp: BARE,
    lift: 0.002,
    weights([x], height) {
      // The lower edge follows the jaw and the upper edge stays with the head, so the line opens
      // into a mouth. The share fades towards the corners, which keeps them closed.
      const share = (1 - height) * roundness(x, half);
      return new Map([
        ["head", 1 - share],
        ["jaw", share],
      ]);
    },
  });
}

/** Eyes that the lids press down onto a lash line, and a cat's whiskers and mouth. */
export function faceSheets(anatomy: Anatomy): Sheet[] {
  const { head, skull, eyes, species } = anatomy;
  const ground = placed(anatomy, skullShape(anatomy));
  const [x, y] = eyeSpot(anatomy);
  // Half the height of the eye at a given x, a little taller than it is wide.
  const half = (at: number) => 1.08 * eyes * roundness(at - x, eyes);
  const still: Weights = new Map([["head", 1]]);
  const closing = ([at]: Spot, height: number): Weights => {
    // Here `at` is in the anatomy's units, so it is divided by `head` before it is compared with
    // `x`. The absolute value lets one rule serve both eyes. The upper edge moves most with the
    // lids, while the lower edge stays put.
    const share = height * roundness(Math.abs(at) / head - x, eyes);
    return new Map([
      ["head", 1 - share],
      ["lids", share],
    ]);
  };
  const pair = (
    material: string,
    drawing: Drawing,
    lift: number,
    weights = (_: Spot, __: number) => still,
  ) =>
    [drawing, flipped(drawing)].map((side) => {
      // Drawings are made in head radii and brought to the anatomy's units here, after flipping,
      // while x = 0 is still the midline for both sides.
      const raised = side.map((column) =>
        column.map(([u, v]): Spot => [head * u, skull[1] + head * v]),
      );
      return layDecal(ground, { material, drawing: raised, ramp: BARE, lift, weights });
    });
  // Runs along the lower edge of the eye. It keeps the default weights, so it stays still while
  // the lids come down to meet it.
  const lash = [-0.97, -0.75, -0.4, 0, 0.4, 0.75, 0.97].map(
    (at): Spot => [x + at * eyes, y - 0.95 * half(x + at * eyes)],
  );
  // The rise decides where a whisker points: the top one climbs from -0.33 to -0.27, and the
  // lowest drops from -0.45 to -0.59.
  const whiskers = [0.07, -0.03, -0.13].map((rise, row) =>
    stroke(
      [
        [0.5, -0.33 - 0.06 * row],
        [0.68, -0.32 - 0.06 * row + 0.6 * rise],
        [0.88 - 0.03 * row, -0.34 - 0.06 * row + rise],
      ],
      0.009,
    ),
  );
  // The lash is lifted slightly more than the eye, so it stays visible on top where the two
  // overlap.
  return [
    ...pair(
      "eye",
      area(x - eyes, x + eyes, (at) => [y - half(at), y + half(at)], 7),
      0.002,
      closing,
    ),
    ...pair("lash", stroke(lash, 0.021), 0.003),
    ...(species === "cat"
      ? [
          ...whiskers.flatMap((whisker) => pair("whisker", whisker, 0.002)),
          catMouth(anatomy, ground),
        ]
      : []),
  ];
}
