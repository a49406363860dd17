// Not built yet: the head is neither measured nor laid on a pillow, so every bed is refused.
import type { MeasuredActor } from "../../../lib/game/character/skin-samples.ts";
import { unsupported } from "../../body/pose/verdict.ts";
import type { FurnitureContactSurface } from "../../body/surfaces/furniture-contact-surface.ts";
import type { ContactAnchor } from "../anchors.ts";
import type { ContactDiagnostic } from "../components.ts";

/** What one lying frame leaves to the next. Its values are replaced, never changed. */
export interface BedHeadState {
  /** Radians. */
  headAngle: number;
  bedMemo: object | null;
}

export interface BedHeadFrame {
  surface: FurnitureContactSurface;
  anchor: ContactAnchor;
  dt: number;
}

export interface BedHeadSupport {
  /** How many points of the head were measured. */
  readonly samples: number;
  solve(
    state: BedHeadState,
    frame: BedHeadFrame,
  ): (ContactDiagnostic & { type: "bed"; gap?: number }) | null;
}

export const createBedHeadSupport = (_character: MeasuredActor): BedHeadSupport => ({
  samples: 0,
  solve: () => ({ type: "bed", ...unsupported("bed-head-support-not-available") }),
});
