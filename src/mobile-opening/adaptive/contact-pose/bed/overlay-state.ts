import type { Object3D } from "three";
import { createPresenceStateChannel } from "../../../body/pose/presence-pose-state.ts";
import { NO_BONES, restoreBones, saveBones } from "../../../body/pose/saved-bones.ts";

/** A solver's state, whose members are replaced and never edited, and the bones that it has changed. */
export function createOverlayState<State extends object>(root: Object3D, idle: State) {
  const state = { ...idle, saved: NO_BONES };
  function restore(): void {
    state.saved = restoreBones(root, state.saved);
  }
  return {
    state,
    restore,
    save(bones: Iterable<Object3D>): void {
      state.saved = saveBones(bones, state.saved);
    },
    reset(): void {
      restore();
      Object.assign(state, idle);
    },
    channel: createPresenceStateChannel(
      () => ({ ...state }),
      (kept) => Object.assign(state, kept),
    ),
  };
}
