import { priorityMotions, priorityPack } from "./dog-motions.ts";
import type { PetMotion } from "./motion-records.ts";

export type PetMotionLibrary = "husky" | "cat-native" | "dog-basic";

/** Shared by all rooms: make a copy to vary one. Paths are relative to the pets' asset base. */
export interface PetChoice {
  /** The `runtime_key` of a published pet. Those of cats, and no others, begin with `cat-`. */
  id: string;
  name: string;
  englishName: string;
  species: "cat" | "dog";
  motionLibrary: PetMotionLibrary;
  /** Metres, standing. */
  height: number;
  url: string;
  thumbnail: string;
  /** The image that is laid on the model that all cats share. */
  coat?: string;
  /** The model comes in this coat, so a first load reads no coat file. */
  embeddedCoat?: boolean;
  /** Motions that follow the library's, and their one pack. */
  motionExtension?: { pack: string; motions: readonly PetMotion[] };
  /** Not offered to rooms. */
  experimental?: boolean;
}

const FOLDER = "./assets/pets";

const named = (id: string, name: string, englishName: string) => {
  return { id, name, englishName, thumbnail: `${FOLDER}/portraits-v3/${id}.webp` };
};

function cat(coat: string, name: string, englishName: string): PetChoice {
  return {
    ...named(`cat-${coat}`, name, englishName),
    species: "cat",
    motionLibrary: "cat-native",
    height: 0.45,
    url: `${FOLDER}/user-cat/cat.glb?v=native-v1`,
    coat: `${FOLDER}/user-cat/coats/${coat}.webp?v=native-v1`,
    embeddedCoat: coat === "orange",
  };
}

function dog(breed: string, name: string, englishName: string, height: number): PetChoice {
  return {
    ...named(`free-${breed}`, name, englishName),
    species: "dog",
    motionLibrary: "dog-basic",
    height,
    url: `${FOLDER}/free-${breed}.glb?v=clearance-v3`,
  };
}

export const allPetChoices: readonly PetChoice[] = [
  {
    ...named("red-deer-husky", "哈士奇", "Husky"),
    species: "dog",
    motionLibrary: "husky",
    height: 0.68,
    url: `${FOLDER}/red-deer-husky.glb?v=fur-v5`,
  },
  cat("orange", "橘猫", "Ginger cat"),
  cat("tabby", "狸花猫", "Tabby cat"),
  cat("white", "白猫", "White cat"),
  cat("black", "黑猫", "Black cat"),
  cat("tuxedo", "黑白猫", "Tuxedo cat"),
  cat("spotted", "花斑猫", "Spotted cat"),
  dog("husky", "哈士奇 · 长毛", "Long-haired husky", 0.68),
  dog("labrador_retriever", "拉布拉多", "Labrador", 0.65),
  dog("border_collie", "边境牧羊犬", "Border collie", 0.63),
  dog("boxer", "拳师犬", "Boxer", 0.65),
  dog("dalmatian", "斑点狗", "Dalmatian", 0.66),
  dog("golden_retriever", "金毛", "Golden retriever", 0.66),
  dog("great_dane", "大丹犬", "Great Dane", 0.85),
  dog("pitbull", "比特犬", "Pit bull", 0.55),
  dog("rottweiler", "罗威纳", "Rottweiler", 0.68),
  {
    ...dog("shiba_inu", "柴犬", "Shiba inu", 0.47),
    url: `${FOLDER}/shiba-priority/base.glb`,
    motionExtension: { pack: priorityPack, motions: priorityMotions },
  },
];

export const petCatalog: readonly PetChoice[] = allPetChoices.filter((pet) => !pet.experimental);

export const findPetChoice = (id: string | null) => allPetChoices.find((pet) => pet.id === id);

/** The state of an actor without a pet. */
export function emptyPetState() {
  return { selectedId: null, pendingId: null, behavior: "auto" as const };
}
