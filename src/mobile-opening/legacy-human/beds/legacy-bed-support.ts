// Not built yet: lowering a lying body onto the bedding. No bed carries anybody.
import type { Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import type { ActionAnchor } from "../action-request.ts";
import type { BedPlacement } from "../motion/motion-types.ts";

export interface LegacyBedSupport {
  fit(
    anchor: ActionAnchor,
    position: Vector3,
    options?: { allowPartial?: boolean },
  ): BedPlacement | null;
}

export function createLegacyBedSupport(_character: Character): LegacyBedSupport {
  return { fit: () => null };
}
