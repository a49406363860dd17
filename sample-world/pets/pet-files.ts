/** The bytes of all files that belong to one model: itself, its packs, pictograms, coats and portraits. */
import {
  findPetChoice,
  type PetChoice,
  petCatalog,
} from "../../src/lib/game/pets/catalog/pet-catalog.ts";
import { motionsForPet, petMotionUrl } from "../../src/lib/game/pets/catalog/pet-motions.ts";
import type { Figure } from "../figures/figure.ts";
import { type Clip, clipsGlb, figureGlb, rawImage } from "../figures/figure-glb.ts";
import { localTransform } from "../figures/rig.ts";
import { photograph } from "../figures/snapshot.ts";
import { coatOf } from "./coat/coats.ts";
import { motionClip, petLocomotion } from "./motion/clips.ts";
import { sitting } from "./motion/postures.ts";
import { solve } from "./motion/solve.ts";
import { sum } from "./motion/stance.ts";
import { petGlyph } from "./pet-glyph.ts";
import { type Animal, sculptAnimal } from "./sculpt/animal.ts";

/** By the catalogue's path, version and all. */
export type PetFiles = Record<string, Uint8Array>;

/**
 * Pixels along each side: the portrait is square.
 */
const PORTRAIT_SIZE = 320;
/** Coats are mixed for the illustration style, which a portrait goes without. */
const PORTRAIT_TONE = { brightness: 1.08, saturation: 1.2 };
const BACKDROPS = ["#c3d4db", "#c6d6c8", "#e4cfcb", "#b9d3d1", "#cfcfe0"];

/** Each bone is a root of the scene, which lets the page build the clips one at a time. */
function flatPack({ skeleton }: Figure, clips: Clip[]) {
  // Only a bone's name and its local position go into a pack. The parent links are dropped, so the
  // clips depend on these names matching the bones of the model.
  const loose = skeleton.map((joint) => ({
    name: joint.name,
    at: localTransform(skeleton, joint).position.toArray(),
  }));
  return clipsGlb(loose, clips);
}

/**
 * The pose is solved from the anatomy in its own units and then given `scale`, while the figure is
 * already in metres. That is why the centre and the span below are multiplied by `scale` as well.
 */
function portrait(pet: PetChoice, { anatomy, scale }: Animal, figure: Figure) {
  const { head, skull, spine } = anatomy;
  const pose = solve(anatomy, sum(sitting(anatomy), { tilt: 7, look: 10, nod: 4 }), scale);
  const centre = [
    0,
    scale * (skull[1] + 0.1 * spine - 0.1 * head),
    scale * (skull[2] - 0.35 * spine),
  ] as const;
  // `ears.length` is how long the ears are, not how many there are. Ears of length 1 widen the
  // span from 3 to 3.85 head radii, which leaves room for tall ears.
  const view = {
    width: PORTRAIT_SIZE,
    height: PORTRAIT_SIZE,
    centre,
    span: scale * head * (3 + 0.85 * anatomy.ears.length),
    yaw: -22,
    pitch: 6,
  };
  // Backdrops go round in catalogue order, so the pet at index 7 gets the one at index 2.
  // `indexOf` compares by identity, so `pet` must be the catalogue's own object: a copy would give
  // -1 and no colour.
  const background = BACKDROPS[petCatalog.indexOf(pet) % BACKDROPS.length];
  return photograph(figure, pose, view)
    .flatten({ background })
    .modulate(PORTRAIT_TONE)
    .webp({ quality: 90 })
    .toBuffer();
}

/** Pets that share a motion share its pictogram, which one of them draws. */
const isFirstWith = (motion: string, pet: PetChoice) =>
  petCatalog.find((each) => motionsForPet(each.id).some(({ id }) => id === motion)) === pet;

/** `id` is the pet whose coat the model comes in. */
async function modelFiles(id: string): Promise<PetFiles> {
  // The id must be in the catalogue, as nothing here handles an unknown one.
  const pet = findPetChoice(id)!;
  const animal = await sculptAnimal(pet);
  const figure = animal.wearing(coatOf(id));
  const motions = motionsForPet(id).map((motion) => ({
    ...motion,
    clip: motionClip(motion, pet, animal),
  }));
  // Motions with a `baseAlias` travel inside the model itself, renamed to that alias.
  const clips = motions.flatMap(({ baseAlias, clip }) =>
    baseAlias ? { ...clip, name: baseAlias } : [],
  );
  const extras = { petLocomotion: petLocomotion(pet, animal) };
  const files: PetFiles = { [pet.url]: await figureGlb(figure, { clips, extras }) };

  // With the "dog-basic" library, aliased motions are left out of the packs because the model
  // already holds them. With other libraries they are packed too, under their own names.
  const packed = motions.filter(({ baseAlias }) => pet.motionLibrary !== "dog-basic" || !baseAlias);
  for (const group of new Set(packed.map((motion) => motion.group))) {
    const members = packed.filter((motion) => motion.group === group).map(({ clip }) => clip);
    files[petMotionUrl(group, id)] = await flatPack(figure, members);
  }

  for (const motion of motions.filter((motion) => isFirstWith(motion.id, pet))) {
    const glyph = petGlyph(animal, motion.clip);
    files[`assets/motions/icons/pet-motion-${motion.id}.svg`] = new TextEncoder().encode(glyph);
  }

  // Pets with the same `url` share one sculpted animal and differ in their coat, so only the
  // painting is repeated for them.
  for (const wearer of petCatalog.filter(({ url }) => url === pet.url)) {
    const dressed = wearer === pet ? figure : animal.wearing(coatOf(wearer.id));
    files[wearer.thumbnail] = await portrait(wearer, animal, dressed);
    if (wearer.coat)
      files[wearer.coat] = await rawImage(dressed.image)
        .removeAlpha()
        .webp({ quality: 92, smartSubsample: true })
        .toBuffer();
  }
  return files;
}

export async function makePetFiles(ids: readonly string[]): Promise<PetFiles> {
  const files: PetFiles = {};
  // Models are made one after another, and a path that turns up twice keeps the bytes made last.
  for (const id of ids) Object.assign(files, await modelFiles(id));
  return files;
}
