import type { PetSoundFrame } from "./pets/pet-vocalization.ts";

/** A floor's name or record. */
export type FloorMaterial = string | Record<string, unknown>;

/** A floor, or a function that finds it; that is called only when a step is due. */
export type SurfaceSource = FloorMaterial | (() => FloorMaterial | undefined);

/** What the resident did in one frame. */
export interface ResidentSoundFrame {
  /** "walk", "transition:in", "transition:out", or the action and its furniture, as "read:12". */
  mode?: string;
  /** Seconds in this mode. */
  phase?: number;
  stepCycle?: number;
  /** Metres over the ground since the last frame. Without it `stepCycle` paces the steps. */
  moved?: number;
  surface?: SurfaceSource;
}

/** `{ human: null }` is a resident who keeps still; null is the end of all frames for now. */
export type SoundFrame = ResidentSoundFrame | PetSoundFrame | { human: null } | null;
