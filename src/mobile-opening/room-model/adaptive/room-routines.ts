import type { Triple } from "../../../lib/numbers.ts";

/** Which furniture a resident prefers in a room that was checked by hand; pieces go by their key. */
export interface RoutineProfile {
  bed?: string;
  /** The world direction from the bed's middle to its head end. */
  head?: Readonly<Triple>;
  work?: string;
  /** The table in front of the `work` seat. */
  desk?: string;
  relax?: string;
  plant?: string;
}

export const ROOM_ROUTINES: ReadonlyMap<string | undefined, RoutineProfile> = new Map<
  string,
  RoutineProfile
>([
  [
    "3dd9a2ca95ef4cf7a636a90cb0b0092c",
    { bed: "0", head: [0, 0, -1], work: "6", desk: "5", relax: "2" },
  ],
  [
    "b83ae5fd669742fab3a8121235b2be3a",
    { bed: "0", head: [0, 0, -1], work: "3", desk: "1", relax: "3", plant: "17" },
  ],
  ["c475a4878b3d44e28d3137b28ed48d9d", { plant: "11" }],
]);
