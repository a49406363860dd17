import { coverFile } from "../export/room-files.ts";
import type { SceneWireResult } from "../world-format.ts";

/** What makes one baked room look like many. */
export interface Variety {
  /** By colouring; the first is the room as it was built. */
  revisions: { root: string; result: SceneWireResult }[];
  /** The folder of the covers from other angles. */
  coversRoot: string;
}

/** Radians by which a room is turned for a cover; the same two walls stay cut away. */
export const ANGLES = [-0.3, 0.36];

export const angledCoverFile = (colouring: number, angle: number, light: string) =>
  `cover_${colouring}_${angle}_${light}.webp`;

/**
 * Angle (none for the home screen's own) and light of a colouring's covers, in the order of its
 * rows. The first is what a visit shows now; most of the rest are bright, as the planet should be.
 */
const SHOTS: readonly [angle: number | undefined, light: string][] = [
  [undefined, "{{light}}"],
  [0, "day"],
  [1, "evening"],
  [1, "day"],
  [undefined, "evening"],
  [0, "night"],
  [0, "evening"],
];

/** The path of the cover of the `nth` row that leads to this colouring. */
export function coverPath({ revisions, coversRoot }: Variety, colouring: number, nth: number) {
  const [angle, light] = SHOTS[nth % SHOTS.length];
  return angle === undefined
    ? revisions[colouring].root + coverFile(light)
    : coversRoot + angledCoverFile(colouring, angle, light);
}
