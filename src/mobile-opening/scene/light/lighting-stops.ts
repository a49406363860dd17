import { LIGHTS } from "../../../lib/lights.ts";

/** A baked state of the room, such as "night_open_on", and the fixed place of its mode on the axis. */
export interface LightingStop {
  state: string;
  position: number;
}

/**
 * The first state of each mode, in the order of the day. A missing mode leaves a gap, not a shift. The
 * first room's files are chosen by it before the 3D library has come.
 */
export function lightingStops(states: readonly string[]): LightingStop[] {
  return LIGHTS.flatMap((mode, position) => {
    const state = states.find((name) => name.split("_", 1)[0] === mode);
    return state === undefined ? [] : [{ state, position }];
  });
}
