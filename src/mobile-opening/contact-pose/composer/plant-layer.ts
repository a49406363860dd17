/** Not built yet: the plant layer of the adaptive engine. Every plant is refused. */
import { blocked, type Diagnostic, unsupported } from "../../body/pose/verdict.ts";
import type { ContactAnchor, FloorAnchor } from "../anchors.ts";
import type { PresenceMotion } from "../motion-types.ts";
import type { MotionState } from "./motion-state.ts";

const UNAVAILABLE = "plant-contact-unavailable";

export function plantPose(
  { live }: MotionState,
  _anchor: ContactAnchor | null,
  weight: number,
): void {
  if (weight > 0) live.plantDiagnostic = unsupported(UNAVAILABLE);
}

export function cacheSettledPlant(_state: MotionState, _anchor: ContactAnchor): void {}

export const fitPlantSoles = (_state: MotionState, _floor: FloorAnchor): Diagnostic =>
  unsupported(UNAVAILABLE);

export const skinAllowsContact = (_inspection: Diagnostic | null | undefined) => false;

export const planStandingActionTransition = (
  _state: MotionState,
  _anchor: ContactAnchor,
): ReturnType<PresenceMotion["planStandingActionTransition"]> => blocked(UNAVAILABLE);

export function installPlantPlanners({ character }: MotionState): void {
  character.planPlantContact = () => unsupported(UNAVAILABLE);
}
