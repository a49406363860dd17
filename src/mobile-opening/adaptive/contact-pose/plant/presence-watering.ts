/** The door to the adaptive resident's watering can. */
import type { PresenceMotion } from "../motion-types.ts";
import { createPreviewWatering, type PreviewWatering } from "./watering/preview-watering.ts";
import {
  createQualifiedPresenceWatering,
  type QualifiedWatering,
} from "./watering/qualified-watering.ts";
import type { WateringOptions } from "./watering/watering-types.ts";

export type { QualifiedWatering };

/** `Token` is what the director's requests are known by. */
export function createPresenceWatering<Token>(
  options: WateringOptions & { motion: PresenceMotion; unsafeGripPreview?: false },
): QualifiedWatering<Token>;
export function createPresenceWatering(
  options: WateringOptions & ({ motion?: null } | { unsafeGripPreview: true }),
): PreviewWatering;
/**
 * A missing motion or the flag leads to the preview, the flag even where motion is given. With
 * neither, the preview still checks clock and body but then reports itself unavailable, so leaving
 * out motion is not enough to see the can.
 */
export function createPresenceWatering(options: WateringOptions) {
  return options.motion && options.unsafeGripPreview !== true
    ? createQualifiedPresenceWatering(options)
    : createPreviewWatering(options);
}
