import type { GLTF } from "three/examples/jsm/loaders/GLTFLoader.js";
import {
  findPetChoice,
  type PetChoice,
  petCatalog,
} from "../../src/lib/game/pets/catalog/pet-catalog.ts";
import { motionsForPet, petMotionUrl } from "../../src/lib/game/pets/catalog/pet-motions.ts";
import { petFiles } from "../pets/publish-pets.ts";
import { parseModel } from "./sample-person.ts";

export interface SamplePet {
  choice: PetChoice;
  /** The model's file. */
  bytes: Uint8Array;
  gltf: GLTF;
}

/**
 * A pet of the sample world, parsed anew at each call, with empty textures. The first call after a
 * change of the pets' sources sculpts for some seconds; later ones take milliseconds.
 */
export async function openSamplePet(id = "cat-orange"): Promise<SamplePet> {
  const choice = findPetChoice(id);
  if (!choice) throw new RangeError(`The catalogue has no pet "${id}"`);
  const bytes = (await petFiles(choice))[choice.url]!;
  return { choice, bytes, gltf: await parseModel(bytes) };
}

/** A pet drops packs and asks for them again all its life. */
const served = new Map<PetChoice, ReturnType<typeof petFiles>>();

/** A model, coat, pack or portrait by its address under any asset base; nothing if no pet has it. */
export async function samplePetFile(address: string): Promise<Uint8Array | undefined> {
  const pathOf = (url = "") => /assets\/pets\/[^?]+/.exec(url)?.[0];
  const path = pathOf(address);
  for (const pet of petCatalog) {
    const packs = motionsForPet(pet.id).flatMap(({ baseAlias, group }) =>
      baseAlias ? [] : petMotionUrl(group, pet.id),
    );
    const url = [pet.url, pet.coat, pet.thumbnail, ...packs].find(
      (own) => own && pathOf(own) === path,
    );
    if (!url) continue;
    if (!served.has(pet)) served.set(pet, petFiles(pet));
    return (await served.get(pet)!)[url];
  }
  return undefined;
}
