import { Color } from "three";
import { ease, length } from "../../figures/fields.ts";
import type { Bitmap } from "../../figures/palette.ts";
import type { Anatomy } from "../anatomy.ts";
import { earHollow, eyeSpot, jawShape, MUZZLE_Y, skullShape } from "../sculpt/head.ts";
import { type Atlas, paintAtlas } from "./atlas.ts";
import { BARE, inside, type Marking, type Place } from "./markings.ts";

export interface Coat {
  fur: string;
  /** Painted over the fur, in this order. */
  marks: [colour: string, ...where: Marking[]][];
  iris: string;
  nose?: string;
  innerEar?: string;
  whiskers?: string;
}

type Layers = Coat["marks"];

const DARK = "#2a1c1c";
const MOUTH = "#a8454e";

/** Inner ears, lips and the inside of the mouth. */
function skinLayers(anatomy: Anatomy, { innerEar = "#f3b4ac" }: Coat): Layers {
  const { reach, girth } = anatomy.muzzle;
  const [hollow, jaw, skull] = [earHollow(anatomy), jawShape(anatomy), skullShape(anatomy)];
  const hidden =
    (depth: number): Marking =>
    ({ material, u, v, w }) => {
      if (w < 0.4 || v > MUZZLE_Y + 0.3 * girth || (material !== "head" && material !== "jaw"))
        return 0;
      return (
        inside((material === "jaw" ? skull : jaw)(u, v, w) + depth, 0.008) *
        ease(reach - 1.5 * girth, reach - 1.1 * girth, w)
      );
    };
  const cat = anatomy.species === "cat";
  /** Two arcs that hang from the philtrum. */
  const smile: Marking = ({ material, u, v, w }) =>
    material === "head" && w > reach && v < MUZZLE_Y - 0.015
      ? inside(Math.abs(length(Math.abs(u) - 0.1, v - MUZZLE_Y) - 0.1) - 0.012, 0.007)
      : 0;
  const philtrum: Marking = ({ material, u, v, w }) =>
    material === "head" &&
    w > reach &&
    v < MUZZLE_Y + 0.4 * girth &&
    v > (cat ? MUZZLE_Y - 0.02 : -1)
      ? inside(Math.abs(u) - 0.013, 0.007)
      : 0;
  const ear: Marking = ({ material, u, v, w }) =>
    material === "ear" && anatomy.ears.kind === "pricked"
      ? inside(hollow(Math.abs(u), v, w) - 0.022, 0.02)
      : 0;
  return [
    [innerEar, ear],
    ["#4a2e2b", cat ? smile : hidden(-0.016), philtrum],
    [MOUTH, hidden(cat ? 0.012 : 0.025)],
  ];
}

/** Over the dark rim of the eye: iris, pupil, and two lights from the same side in both eyes. */
function eyeLayers(anatomy: Anatomy, iris: string): Layers {
  const [x, y] = eyeSpot(anatomy);
  const disc =
    (inward: number, right: number, up: number, width: number, height = width): Marking =>
    ({ u, v }) => {
      const across = (u - Math.sign(u) * x) / anatomy.eyes + Math.sign(u) * inward - right;
      return inside(
        length(across / width, ((v - y) / anatomy.eyes / 1.08 - up) / height) - 1,
        0.03 / width,
      );
    };
  const ring = disc(0, 0, -0.05, 0.85, 0.83);
  const glow: Marking = (place) =>
    ring(place, anatomy) *
    (0.55 + 0.45 * ease(y + anatomy.eyes / 2, y - anatomy.eyes / 2, place.v));
  const pupil =
    anatomy.species === "cat" ? disc(0.07, 0, 0.04, 0.62, 0.72) : disc(0.06, 0, 0.06, 0.66);
  return [
    [iris, glow],
    [DARK, pupil],
    [BARE, disc(0.05, -0.27, 0.35, 0.25), disc(0.05, 0.32, -0.33, 0.11)],
  ];
}

export function paintCoat(atlas: Atlas, anatomy: Anatomy, coat: Coat): Bitmap {
  const { head, skull, muzzle } = anatomy;
  const painter = (ground: string, layers: Layers = []) => {
    const [first, colour] = [new Color(ground), new Color()];
    const coats = layers.flatMap(([paint, ...where]) =>
      where.map((marking) => ({ paint: new Color(paint), marking })),
    );
    return (place: Place) => {
      colour.copy(first);
      for (const { paint, marking } of coats) colour.lerp(paint, marking(place, anatomy));
      return colour;
    };
  };
  const shine: Marking = ({ u, v }) =>
    0.3 *
    inside(
      length((u / muzzle.girth + 0.12) / 2, (v - MUZZLE_Y) / muzzle.girth - 0.72) - 0.08,
      0.05,
    );
  const fur = painter(coat.fur, [...coat.marks, ...skinLayers(anatomy, coat)]);
  const others: Record<string, typeof fur> = {
    eye: painter(DARK, eyeLayers(anatomy, coat.iris)),
    nose: painter(coat.nose ?? "#332628", [[BARE, shine]]),
    lash: painter(DARK),
    mouth: painter(MOUTH),
    whisker: painter(coat.whiskers ?? "#8a6a5c"),
    trim: painter(BARE),
  };
  return paintAtlas(atlas, (material, { x, y, z }) => {
    const place = {
      material,
      x,
      y,
      z,
      u: x / head,
      v: (y - skull[1]) / head,
      w: (z - skull[2]) / head,
    };
    return (others[material] ?? fur)(place);
  });
}
