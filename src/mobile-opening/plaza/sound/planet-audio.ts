// Not built yet: the sound of the plaza and the planet.
import type { MotionReport } from "../sphere/sphere-types.ts";
import type { Gesture } from "./plaza-haptics.ts";

export interface PlanetAudioOptions {
  visible?(): boolean;
  rotationAllowed?(): boolean;
  getVolume?(): number;
}

export function createPlanetAudio(_options: PlanetAudioOptions = {}) {
  return {
    unlock(_event: Gesture) {},
    sync() {},
    motion(_report: MotionReport) {},
    pause() {},
    tap: async (_event: Gesture, _options?: { soft?: boolean; current?(): boolean }) => false,
    selectionStep: async (_event: Gesture, _current?: () => boolean) => false,
    control: (_event: Gesture) => false,
    dice: (_event: Gesture) => false,
    transition: async (_direction: "to-planet" | "to-gallery") => false,
    cancelTransition() {},
    dispose() {},
  };
}

export type PlanetAudio = ReturnType<typeof createPlanetAudio>;
