/** Not built yet: the bed solvers of the adaptive engine. Every bed is refused. */
import { blocked } from "../../body/pose/verdict.ts";
import type { ContactAnchor } from "../anchors.ts";
import type { RefusedTransition, TransitionPlan } from "../motion-frame.ts";
import type { MotionState } from "./motion-state.ts";

const UNAVAILABLE = "bed-contact-unavailable";

export const bedTransitionPlan = (
  _state: MotionState,
  _anchor: ContactAnchor,
  _entering: boolean,
): TransitionPlan | RefusedTransition | null => blocked(UNAVAILABLE);

export function installBedPlanners({ character }: MotionState): void {
  character.planLegacyBed = () => blocked(UNAVAILABLE);
}
