// Not built yet: the rows of a furniture action plan. No plan nominates anything.
import type { Box3 } from "three";
import { type FurnitureAction, useOfCategory } from "../body/furniture-categories.ts";
import type { LoadedRoomIdentity } from "../room-files/loaded-room-identity.ts";

export type FurnitureActionPlan = object;

export interface FurnitureActionPlanNomination {
  plannedStatus: string;
  floorY: number;
  approach?: readonly number[] | null;
}

export interface NominationQuery {
  identity: LoadedRoomIdentity | null;
  key: string;
  id: FurnitureAction;
  category: string | null;
  bounds: Box3;
}

export const furnitureActionIds = (category: string | null): readonly FurnitureAction[] =>
  useOfCategory(category)?.actions ?? [];

export function getFurnitureActionPlanNomination(
  _plan: FurnitureActionPlan | null,
  _query: NominationQuery,
): FurnitureActionPlanNomination | null {
  return null;
}

export function getFurnitureStructuralNavigation(
  _plan: FurnitureActionPlan | null,
  _identity: LoadedRoomIdentity | null,
): object | undefined {
  return undefined;
}
