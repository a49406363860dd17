import type { FurnitureAction } from "../world/furniture-action.ts";

export const PLANT_WATERING_INTENT = "water-plant";

/** What either engine reports of a watering. */
export interface WateringFact {
  intent?: string;
  requestToken?: unknown;
  targetKey?: string | number | null;
  phase: string;
  completed?: boolean;
  reason?: string | null;
  contactSeconds?: number;
  qualified?: boolean;
  streamVisible?: boolean;
}

export interface WateringState {
  owned: boolean;
  requestToken?: unknown;
  plantWatering?: WateringFact | null;
}

type Action = Partial<FurnitureAction>;
type MaybeFact = WateringFact | null | undefined;
type MaybeState = WateringState | null | undefined;

const meansWatering = (intent?: string) => !intent || intent === PLANT_WATERING_INTENT;

export const isActorPlantWateringAction = ({ kind, command, intent }: Action) =>
  (kind === "plant" || kind === "watering") && command === "plant" && meansWatering(intent);

export function plantWateringAction(action: FurnitureAction): FurnitureAction {
  if (!isActorPlantWateringAction(action)) return action;
  const labels = { label: "浇水", enterLabel: "准备浇水", contactLabel: "准备浇水" };
  return { ...action, intent: PLANT_WATERING_INTENT, ...labels };
}

/** Both lists in one. A prop's watering keeps its name, but commands the resident who can reach the plant. */
export function plantWateringActions(
  baseActions: readonly FurnitureAction[],
  actorActions: readonly FurnitureAction[],
): FurnitureAction[] {
  const actors = actorActions.map(plantWateringAction);
  const waterings = actors.filter(isActorPlantWateringAction);
  const merged = baseActions.map((base) => {
    const { id, kind, command = "plant", sourceInstance } = base;
    if (kind !== "watering" || command !== "plant" || !Number.isSafeInteger(sourceInstance))
      return base;
    const actor = waterings.find((other) => other.sourceInstance === sourceInstance);
    return actor ? { ...actor, id, kind, legacyBindingId: id } : base;
  });
  return [...merged, ...actors];
}

const isFactOf = (action: Action, fact: MaybeFact): fact is WateringFact =>
  isActorPlantWateringAction(action) &&
  Boolean(fact?.requestToken) &&
  meansWatering(fact?.intent) &&
  String(fact?.targetKey) === String(action.anchorKey);

/** The fact, when it tells of this action's own request. */
export function ownedPlantWateringFact(
  action: Action,
  state: MaybeState,
  fact = state?.plantWatering,
) {
  const isOwn =
    state?.owned === true && isFactOf(action, fact) && fact.requestToken === state.requestToken;
  return isOwn ? fact : undefined;
}

/** Only when water has really reached the plant. */
export function completedPlantWateringFact(action: Action, fact: MaybeFact): boolean {
  if (!isFactOf(action, fact)) return false;
  const { completed, phase, reason, contactSeconds = 0 } = fact;
  const hasPoured = Number.isFinite(contactSeconds) && contactSeconds > 0;
  return completed === true && phase === "completed" && !reason && hasPoured;
}

export const isPouring = (fact: MaybeFact) =>
  fact?.phase === "pour" && fact.qualified === true && fact.streamVisible === true;

export function plantWateringLabel(action: Action, state: MaybeState, fact = state?.plantWatering) {
  const own = ownedPlantWateringFact(action, state, fact);
  if (completedPlantWateringFact(action, own)) return "浇好了";
  if (isPouring(own)) return "浇水中";
  if (own?.phase === "cancelled") return "已取消";
  return own?.phase === "failed" || own?.phase === "unavailable" ? "未完成" : "准备浇水";
}
