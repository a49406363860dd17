/** Where on an animal a colour lies. A marking gives a place its cover, from 0 to 1. */

import { clamp, ease, length } from "../../figures/fields.ts";
import { createRandom } from "../../random.ts";
import type { Anatomy } from "../anatomy.ts";

/** The ramp of all that a coat colours. */
export const BARE = "#ffffff";

export interface Place {
  material: string;
  x: number;
  y: number;
  z: number;
  /** The same place in head radii from the middle of the head. */
  u: number;
  v: number;
  w: number;
}

export type Marking = (place: Place, anatomy: Anatomy) => number;

/** Cover of what has a negative distance. */
export const inside = (distance: number, blur: number) => ease(blur, -blur, distance);
const oval = (a: number, b: number, c = 0) => length(a, b, c) - 1;
const isFace = ({ material }: Place) => material === "head" || material === "jaw";

const on =
  (material: string, marking: Marking): Marking =>
  (place, anatomy) =>
    place.material === material ? marking(place, anatomy) : 0;
/** Gets `u` as the distance from the middle of the face. */
const onFace =
  (cover: (u: number, v: number, w: number, anatomy: Anatomy) => number): Marking =>
  (place, anatomy) =>
    isFace(place) ? cover(Math.abs(place.u), place.v, place.w, anatomy) : 0;

export const ears = on("ear", () => 1);
export const tail = on("tail", () => 1);

export const socks = (height: number, blur = 0.008) =>
  on("body", ({ x, y, z }) => inside(y - height + 0.006 * Math.sin(90 * (x + z)), blur));

/** From the throat down between the forelegs; `width` in chest radii. */
export const bib = (width: number, blur = 0.06) =>
  on("body", ({ x, y, z }, { spine, halfLength, chest }) => {
    const up = (y - spine) / chest - 0.3;
    // It follows the breastbone back to the belly.
    const ahead = (z - halfLength) / chest - 1.25 + 1.1 * ease(-0.4, -1.5, up);
    return inside(oval(x / chest / width, up / 1.8, Math.min(0, ahead) / 0.95), blur);
  });

/** All below a line along the flank, `level` chest radii under the spine; the legs only inside. */
export const belly = (level: number, blur = 0.02) =>
  on(
    "body",
    ({ x, y }, { spine, chest }) =>
      inside(y - spine + level * chest, blur) * inside(Math.abs(x) - 0.62 * chest, 1.5 * blur),
  );

export const back = (blur: number) =>
  on("body", ({ y }, { spine, chest }) => inside(spine + 0.5 * chest - y, blur));

/** A band right round the neck and shoulders. */
export const shawl = on(
  "body",
  ({ x, y, z }, { spine, halfLength }) =>
    inside(halfLength - 0.02 - z - 0.55 * (y - spine) + 0.008 * Math.sin(70 * (y + x)), 0.006) *
    inside(spine - 0.07 - y, 0.01),
);

export const tailTip = (size: number) =>
  on("tail", ({ y, z }, { tailKnots }) =>
    inside(length(y - tailKnots.at(-1)![1], z - tailKnots.at(-1)![2]) - size, 0.012),
  );

/** The outer side of a tail that is carried over the back. */
export const tailUnderside = on("tail", ({ y, z }, { tailKnots }) => {
  const [root, middle, tip] = [tailKnots[0]!, tailKnots[3]!, tailKnots.at(-1)!];
  const [up, ahead] = [(root[1] + middle[1] + tip[1]) / 3, (root[2] + middle[2] + tip[2]) / 3];
  const nearest = tailKnots.reduce((a, b) =>
    length(y - a[1], z - a[2]) < length(y - b[1], z - b[2]) ? a : b,
  );
  return inside(
    length(nearest[1] - up, nearest[2] - ahead) + 0.01 - length(y - up, z - ahead),
    0.025,
  );
});

export const muzzle = (size: number, blur = 0.05) =>
  onFace((u, v, w, { muzzle: { reach } }) =>
    inside(
      oval(u / size, (v + 0.52) / (0.92 * size), Math.min(0, w - reach) / (reach - 0.35)),
      blur,
    ),
  );

/** The lower face, up to a line that leaves the nose at the height `level`. */
export const cheeks = (level: number, blur = 0.04) =>
  onFace((u, v, w) =>
    inside(v - level + 0.14 * Math.cos(4.2 * Math.min(u, 1.2)) + 0.5 * Math.max(0, 0.1 - w), blur),
  );

/** A stripe up the forehead that widens towards the nose. */
export const blaze = (width: number, top: number, flare = 0.3) =>
  onFace(
    (u, v, w) =>
      inside(
        u - width * Math.sqrt(clamp((top - v) / 0.5)) - flare * ease(0.15, -0.35, v) + 0.015,
        0.015,
      ) * Number(w > 0 && v > -0.22),
  );

export const brows = (size: number, blur = 0.2) =>
  onFace(
    (u, v, w) => inside(oval((u - 0.33) / size / 1.25, (v - 0.5) / size), blur) * Number(w > 0),
  );

/** An oval round each eye. */
export const goggles = (width: number, height: number, blur = 0.07) =>
  onFace(
    (u, v, w) =>
      inside(oval((u - 0.41) / width, (v - 0.14 + 0.25 * (u - 0.41)) / height), blur) *
      Number(w > 0),
  );

/** A patch with an uneven rim, on one side only. */
export const patch =
  (cx: number, cy: number, cz: number, radius: number): Marking =>
  ({ x, y, z }) => {
    const distance = length(x - cx, y - cy, z - cz) - radius;
    return distance > 0.03
      ? 0
      : inside(distance + 0.014 * Math.sin(31 * y + 17 * x) * Math.sin(27 * z + 9 * x), 0.004);
  };

const SPOT_GRID = 0.098;
const random = createRandom(101);
const SPOT_DICE = Array.from(
  { length: 509 },
  () => [random(), random(), random(), random()] as const,
);

const off = (inGrid: number, die: number) => (inGrid % 1) - 0.36 - 0.28 * die;

/** One round spot in each cell of a grid; smaller on the head, and none on the muzzle. */
export const spots: Marking = (place) => {
  if (isFace(place) && place.w > 0.55 && place.v < 0.42) return 0;
  const grid = isFace(place) ? 0.6 * SPOT_GRID : SPOT_GRID;
  const [x, y, z] = [place.x / grid + 20.5, place.y / grid, place.z / grid + 20];
  const dice =
    SPOT_DICE[(Math.floor(x) * 73 + Math.floor(y) * 179 + Math.floor(z) * 283) % SPOT_DICE.length]!;

  const sideways = isFace(place) ? 1 : 0.45;
  return inside(
    length(sideways * off(x, dice[0]), off(y, dice[1]), off(z, dice[2])) - 0.22 - 0.13 * dice[3],
    0.03,
  );
};

/** A tabby's stripes: down the flanks, round legs and tail, on forehead and cheeks. */
export const stripes: Marking = (place, { spine, chest, halfLength, tailKnots }) => {
  const { material, x, y, z, v, w } = place;
  if (material === "tail")
    return inside(Math.sin(56 * length(y - tailKnots[0]![1], z - tailKnots[0]![2])) + 0.15, 0.2);
  if (material === "body") {
    const thinning =
      1.5 * ease(spine + chest, spine - 0.9 * chest, y) +
      2 * ease(0.9 * halfLength, 1.4 * halfLength, z);
    const flank = Math.sin(50 * z + 0.9 * Math.sin(24 * y)) + thinning - 0.15;
    const leg =
      Math.sin(78 * y) +
      0.35 +
      2 * ease(0.5 * spine, 0.75 * spine, y) +
      2 * ease(0.6 * chest, 0.2 * chest, Math.abs(x));
    return inside(Math.min(flank, leg), 0.16);
  }
  if (material !== "head") return 0;
  const u = Math.abs(place.u);
  const forehead =
    0.1 - Math.cos(27 * u) + 1.3 * ease(0.7, 0.2, v + Math.max(0, -w)) + 2 * ease(0.3, 0.42, u);
  const cheek =
    Math.sin(24 * (v + 0.12 * u) + 3.4) +
    0.2 +
    1.5 * ease(0.95, 0.66, u) +
    2 * ease(0.22, 0.36, Math.abs(v + 0.05));
  return inside(Math.min(forehead, cheek), 0.2);
};
