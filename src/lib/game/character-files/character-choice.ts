export type CharacterGender = "boy" | "girl" | "unknown";

/** Which character the character runtime loads. */
export type CharacterChoice = {
  /** "owned:", "catalog:", "try:" or "account:" and the character's id there. */
  id: string;
  ownedId?: string;
  packageId?: string;
  name: string;
  /** Set when `name` is only the word for a character without one. */
  nameSource?: "unnamed-character";
  gender: CharacterGender;
  access: "owned" | "try";
  available: boolean;
  /** Why it is not available. */
  reason?: string;
  modelUrl?: string;
  thumbnail?: string;
  fullbodyPortrait?: string;
  catalogEnvironment?: "development";
  /** The package's own description of the character, cut to size but not checked. */
  appearance?: Record<string, unknown>;
};
