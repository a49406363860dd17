/** What a visit to an odd home is asked for, and what it tells. */

/** The floor is always looked at: all else begins there. */
export const TOPICS = ["beds", "seats", "plants", "pets"] as const;
export type Topic = (typeof TOPICS)[number];

const VISIT = [
  "a place to stand",
  "floor on the same level",
  "floor beyond a step",
  "beds",
  "seats",
  "plants",
] as const;
/** What each engine is asked for. */
export const ROWS = {
  default: [...VISIT, "pets arrive", "pets roam for ten minutes"],
  adaptive: [...VISIT, "a tour of the floor", "a minute of leisure", "a minute with a visitor"],
} as const;
export type Row = (typeof ROWS)["default" | "adaptive"][number];

export interface Finding {
  row: Row;
  /** The piece's form, the pet, or the home's shape. */
  form: string;
  /** Whether the engine said no. */
  refused: boolean;
  /** Why a refusal is right, and what the engine gave as its reason. */
  excuse?: string;
  /** What is wrong; absent where all is right. */
  fault?: string;
}
