import { catMotions } from "./cat-motions.ts";
import { dogBasicMotions } from "./dog-motions.ts";
import { petMotions } from "./husky-motions.ts";
import type { PetMotion, PetMotionGroup } from "./motion-records.ts";
import { findPetChoice, type PetMotionLibrary } from "./pet-catalog.ts";

const LIBRARIES: Record<PetMotionLibrary, readonly PetMotion[]> = {
  husky: petMotions,
  "cat-native": catMotions,
  "dog-basic": dogBasicMotions,
};

/** Libraries share ids with other lengths and labels: read a motion from its own pet's list. */
export function motionsForPet(id: string | null): readonly PetMotion[] {
  const pet = findPetChoice(id);
  if (!pet) return [];
  const library = LIBRARIES[pet.motionLibrary];
  return pet.motionExtension ? [...library, ...pet.motionExtension.motions] : library;
}

/** The pack that holds a pet's motions of this group, relative like the catalogue's paths. */
export function petMotionUrl(group: PetMotionGroup, id: string | null = "red-deer-husky"): string {
  const { motionLibrary, motionExtension } = findPetChoice(id) ?? {};
  if (motionExtension?.motions.some((motion) => motion.group === group))
    return motionExtension.pack;
  if (motionLibrary === "cat-native")
    return `./assets/pets/user-cat/motions/${group}.glb?v=native-v1`;
  if (motionLibrary === "husky") return `./assets/pets/husky-motions/${group}.glb?v=full-v2`;
  throw new Error("这个宠物暂不支持该动作");
}
