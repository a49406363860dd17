import { clamp } from "../../../lib/numbers.ts";
import type { SoundAsset } from "./sound-assets.ts";

/** A recording that belongs to a pet's motion, `at` seconds into it. */
export interface PetRecording {
  approved: boolean;
  species: string;
  motionId: string;
  /** Below the opening page's audio folder. */
  file: string;
  at: number;
  volume?: number;
}

export interface PetSoundFrame {
  pets: { id: string; motionId: string; sequence: number; time: number; playing: boolean }[];
}

/** Decides when a pet is heard; the soundscape only lends it the means. */
export type CreatePetScheduler = (options: {
  bindings: PetRecording[];
  allowed(): boolean;
  now(): number;
  warm(binding: PetRecording): void;
  play(binding: PetRecording): { cancel(): void } | null;
}) => { update(pets: PetSoundFrame["pets"]): void; reset(): void; readonly diagnostics: object };

/** The recordings that may be played, and the sound asset of each. */
export function petRecordings(registry: readonly PetRecording[]) {
  const bindings = registry.filter(
    ({ approved, species, file, at }) =>
      approved === true &&
      species === "cat" &&
      typeof file === "string" &&
      Number.isFinite(at) &&
      at >= 0,
  );
  const nameOf = (binding: PetRecording) => `pet-vocal-${bindings.indexOf(binding)}`;
  const assets = bindings.map((binding): [string, SoundAsset] => [
    nameOf(binding),
    [binding.file, clamp(Number(binding.volume) || 0.12, 0, 0.2)],
  ]);
  return { bindings, nameOf, assets };
}
