import type { Side } from "../../../lib/game/character/character-rig.ts";
import type { Triple } from "../../../lib/numbers.ts";

/** How one sole lies to the floor. Gaps are metres, positive above it. */
export interface SoleGaps {
  samples: number;
  /** Samples with no floor under them. */
  missing: number;
  minGap: number;
  maxGap: number;
}

export interface SoleFloorRow extends SoleGaps {
  witnesses: { gap: number | null; position: Triple }[];
}

export type SoleFloorReport = Record<Side, SoleFloorRow>;

/** The lowest point of a sole that carries weight lies in this band; metres. */
export const SOLE_CONTACT = { least: -0.002, most: 0.012 } as const;
/** No point of a sole that stands flat is higher; metres. */
export const MAX_FLAT_SOLE_GAP = 0.055;

export const soleStands = ({ samples, missing, minGap, maxGap }: SoleGaps) =>
  samples > 0 &&
  missing === 0 &&
  minGap >= SOLE_CONTACT.least &&
  minGap <= SOLE_CONTACT.most &&
  maxGap <= MAX_FLAT_SOLE_GAP;
