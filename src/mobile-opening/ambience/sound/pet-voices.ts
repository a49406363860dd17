import { clamp } from "../../../lib/numbers.ts";
import { isApprovedBinding, type PetVocalBinding } from "../../presence/pets/pet-vocalization.ts";
import type { SoundAsset } from "./sound-assets.ts";

/** The recordings that may be played, and the sound asset of each. */
export function petRecordings(registry: readonly PetVocalBinding[]) {
  const bindings = registry.filter(isApprovedBinding);
  const nameOf = (binding: PetVocalBinding) => `pet-vocal-${bindings.indexOf(binding)}`;
  const assets = bindings.map((binding): [string, SoundAsset] => [
    nameOf(binding),
    [binding.file, clamp(Number(binding.volume) || 0.12, 0, 0.2)],
  ]);
  return { bindings, nameOf, assets };
}
