/** Each group of a library is one motion pack. */
export type PetMotionGroup = "life" | "rest" | "move" | "jump" | "crouch" | "swim" | "combat";

export interface PetMotion {
  /** Also the name of its clip in the pack. */
  id: string;
  name: string;
  group: PetMotionGroup;
  /** Seconds. */
  duration: number;
  /** A motion that does not repeat holds its last pose. */
  loop: boolean;
  /** The clip of the model itself that plays this motion, so that no pack is needed. */
  baseAlias: string | null;
  travel?: PetMotionTravel;
}

/** Angles are radians, positive to the pet's left. */
export interface PetMotionTravel {
  /** Metres a second. */
  speed: number;
  /** The direction of travel from the heading. */
  offset: number;
  /** The change of heading over one playing. */
  turn: number;
  /** How much of the turn is done at these seconds of the clip. */
  heading?: { times: readonly number[]; values: readonly number[] };
}

/** Metres to the left and ahead that one cycle of a gait covers, and metres a second. */
export interface PetRootTravel {
  x: number;
  z: number;
  speed: number;
}

type MotionRow = [id: string, name: string, duration: number, play: "loop" | "once", base?: string];

export function motionGroup(group: PetMotionGroup, rows: MotionRow[]): PetMotion[] {
  return rows.map(([id, name, duration, play, baseAlias = null]) => {
    return { id, name, group, duration, loop: play === "loop", baseAlias };
  });
}
