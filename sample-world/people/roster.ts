/** Who the sample people are. */
import type { Family } from "./clips.ts";
import type { LOOKS } from "./looks.ts";

export type PersonKey = keyof typeof LOOKS;
export type LocalKey = "dazoziva-casual" | "nitro-preview";

interface Person {
  name: string;
  gender: Family;
  /** The colour behind the portrait. */
  backdrop: string;
}

export const PEOPLE: Record<PersonKey, Person> = {
  xiaoman: { name: "小满", gender: "girl", backdrop: "#d9e6dc" },
  ahe: { name: "阿禾", gender: "boy", backdrop: "#f6e2c4" },
  nora: { name: "Nora", gender: "girl", backdrop: "#d5e6ee" },
  laochen: { name: "老陈", gender: "boy", backdrop: "#c9dcd2" },
  lizi: { name: "栗子", gender: "girl", backdrop: "#fbe3dc" },
  "nitro-preview": { name: "Rezor", gender: "boy", backdrop: "#dbe3f2" },
  "dazoziva-casual": { name: "Dazoziva", gender: "girl", backdrop: "#f8e8c8" },
};

export const PERSON_KEYS = Object.keys(PEOPLE) as PersonKey[];

/** A local person's file brings its own clips, and a rig for fingers and face. */
export const isLocal = (key: PersonKey): key is LocalKey =>
  key === "dazoziva-casual" || key === "nitro-preview";

/** The person's id in the character catalogue. */
export const assetId = (key: PersonKey) => `${isLocal(key) ? "local" : "sample"}-character-${key}`;
