/*
 * Turns a catalogue entry into a sculpted animal that can be dressed in different coats. The build
 * gives an anatomy, from which body, head and face are shaped, meshed and unwrapped once, all in
 * the anatomy's own units. Mesh and joints are then scaled together to metres, while `anatomy`
 * itself stays unscaled and callers multiply by `scale` where the two meet.
 */
import type { PetChoice } from "../../../src/lib/game/pets/catalog/pet-catalog.ts";
import { buildFigure, type Figure } from "../../figures/figure.ts";
import type { Point } from "../../figures/rig.ts";
import { type Anatomy, anatomyOf } from "../anatomy.ts";
import { buildOf } from "../breeds.ts";
import { unwrap } from "../coat/atlas.ts";
import { type Coat, paintCoat } from "../coat/paint-coat.ts";
import { bodyParts } from "./body.ts";
import { faceSheets, headParts } from "./head.ts";

export interface Animal {
  anatomy: Anatomy;
  /** Metres for one unit of the anatomy. */
  scale: number;
  /** The figure in metres, as tall as the catalogue says. */
  wearing(coat: Coat): Figure;
}

/** Pixels for the face, relative to the body. */
const DETAIL = {
  head: 1.9,
  jaw: 1.9,
  ear: 1.2,
  nose: 2,
  eye: 5,
  lash: 3,
  mouth: 4,
  whisker: 3,
  trim: 0.6,
};

export async function sculptAnimal(pet: PetChoice): Promise<Animal> {
  const anatomy = anatomyOf(buildOf(pet));
  const sculpted = { turns: {} };
  const parts = [...bodyParts(anatomy), ...headParts(anatomy)];
  const figure = await buildFigure({
    skeleton: anatomy.skeleton,
    sculpted,
    parts,
    sheets: faceSheets(anatomy),
    scale: 1.3,
  });
  const { mesh, atlas } = unwrap(figure, DETAIL);
  // Every third number, starting with the second, is a y. If the highest is 2 and the catalogue
  // says 0.6, the scale is 0.3. This counts from y = 0, where the body is cut off flat.
  const scale = pet.height / Math.max(...mesh.positions.filter((_, at) => at % 3 === 1));
  const meshes = [{ ...mesh, positions: mesh.positions.map((value) => scale * value) }];
  const skeleton = anatomy.skeleton.map((joint) => ({ ...joint, at: scaled(joint.at, scale) }));
  return {
    anatomy,
    scale,
    // Only the image is made anew for a coat. Skeleton and meshes are the same objects in all
    // figures of this animal, so changing them in one would change the others.
    wearing: (coat) => ({ skeleton, sculpted, meshes, image: paintCoat(atlas, anatomy, coat) }),
  };
}

export const scaled = ([x, y, z]: Point, by: number): Point => [x * by, y * by, z * by];
