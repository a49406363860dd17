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
 * The path of the cover of the `nth` row that leads to this colouring, in the light of the hour: a swipe
 * shows it for a moment where the room will stand. The first is from the home screen's own angle.
 */
export function coverPath({ revisions, coversRoot }: Variety, colouring: number, nth: number) {
  const shot = nth % (1 + ANGLES.length);
  return shot === 0
    ? revisions[colouring].root + coverFile("{{light}}")
    : coversRoot + angledCoverFile(colouring, shot - 1, "{{light}}");
}
