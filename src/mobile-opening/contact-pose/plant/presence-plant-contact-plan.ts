// Not built yet: the search for a leaf within reach. Every plant is refused.
import type { Vector3 } from "three";
import { blocked, type Refusal } from "../../body/pose/verdict.ts";
import type { ContactAnchor } from "../anchors.ts";
import type { PlanningSteps } from "../components.ts";

export function* solvePlantContactSteps(
  _character: object,
  _room: object,
  _request: object,
  _from: Vector3,
  _recipe: object,
): PlanningSteps<{ status: "ready"; anchor: ContactAnchor; path: Vector3[] } | Refusal> {
  yield { stage: "plant-contact" };
  return blocked("plant-contact-not-available");
}
