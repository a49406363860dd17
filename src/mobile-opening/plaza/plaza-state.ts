import type { RoomEntry } from "../feed/plaza-rooms.ts";

/** What several pieces of one plaza read. Each member has one writer, named beside it. */
export interface PlazaState {
  /** All rooms, and the chosen element ids (`room-filter`). */
  catalogue: readonly RoomEntry[];
  selection: string[];
  /** Between opening and closing (`presentation`). */
  active: boolean;
  /** A room is being entered (`room-entry`). */
  entering: boolean;
  /** The search covers the plaza (`discovery`). */
  searching: boolean;
  /** A fold runs or is being prepared, and owns the sphere (`fold`). */
  folding: boolean;
  /** Until this `performance.now()` the rest of a gesture is swallowed (`keepQuiet`). */
  quietUntil: number;
}

export const createPlazaState = (): PlazaState => ({
  catalogue: [],
  selection: [],
  active: false,
  entering: false,
  searching: false,
  folding: false,
  quietUntil: 0,
});

const QUIET_MS = 380;

export const inputLocked = (state: PlazaState) =>
  state.folding || performance.now() < state.quietUntil;

/** `since` is a time of `performance.now()`; `-Infinity` ends the quiet. */
export function keepQuiet(state: PlazaState, since = performance.now()): void {
  state.quietUntil = since + QUIET_MS;
}

export const reducedMotion = () => matchMedia("(prefers-reduced-motion: reduce)").matches;
