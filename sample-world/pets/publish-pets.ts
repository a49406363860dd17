/** Puts the pets' files where the page asks for them. */

import { join } from "node:path";
import { type PetChoice, petCatalog } from "../../src/lib/game/pets/catalog/pet-catalog.ts";
import { keptResult, updateFile } from "../kept-files.ts";
import { callInWorker } from "../worker-call.ts";
import type { PetFiles } from "./pet-files.ts";

/** Sources that shape a pet's files. */
const SOURCES = [
  "figures",
  "pets",
  "pets/coat",
  "pets/motion",
  "pets/sculpt",
  "random.ts",
  "../src/lib/game/pets/catalog",
];

/** One pet for each model. */
const MODELS = petCatalog.filter(({ coat, embeddedCoat }) => !coat || embeddedCoat);
/** Made by one thread each, in about the same time: starting a thread costs as much as a dog. */
const LITTERS = [MODELS.slice(0, 1), MODELS.slice(1, 2), MODELS.slice(2, 7), MODELS.slice(7)];

function litterFiles(litter: PetChoice[]): Promise<PetFiles> {
  const ids = litter.map(({ id }) => id);
  return keptResult("pets", SOURCES, ids[0]!, () =>
    callInWorker<PetFiles>("pets/pet-files.ts", "makePetFiles", ids),
  );
}

/** This pet's files, among those of others. */
export function petFiles(pet: PetChoice): Promise<PetFiles> {
  return litterFiles(LITTERS.find((litter) => litter.some(({ url }) => url === pet.url))!);
}

/** The files of all pets, litter by litter. */
export function sculptPets(): Promise<PetFiles[]> {
  return Promise.all(LITTERS.map(litterFiles));
}

export async function publishPets(worldDir: string): Promise<void> {
  for (const files of await sculptPets()) {
    for (const [url, bytes] of Object.entries(files)) {
      await updateFile(join(worldDir, "site/marquil-roam", url.split("?")[0]!), bytes);
    }
  }
}
