// Not built yet: the search for a way into a seat without a flat layer. It finds none.
import type { Vector3 } from "three";
import type { Refusal } from "../../body/pose/verdict.ts";
import type { ContactAnchor } from "../anchors.ts";
import type { PlanningSteps } from "../components.ts";

export function* solveCurvedSeatSteps(
  _character: object,
  _room: object,
  _request: object,
  _from: Vector3,
  _source: ContactAnchor,
  _recipe: object,
  _options: { prepareCapsules?: boolean },
): PlanningSteps<{ status: "ready"; anchor: ContactAnchor; path: Vector3[] } | Refusal | null> {
  yield* [];
  return null;
}
