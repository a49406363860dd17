import type { Object3D } from "three";
import type { PlantCareSurface } from "../../body/plant-care/care-surface.ts";
import type { PlantCarePlan } from "../../body/plant-care/legacy-plant-care-pose.ts";
import { type Aim, gripFrame, jetOf } from "../../body/plant-care/watering/grip-frame.ts";
import {
  impactOf,
  openTraceScope,
  type TraceScope,
} from "../../body/plant-care/watering/stream-trace.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";

export type ReadyPlan = Extract<PlantCarePlan, { status: "ready" }>;

export interface WateringPlan {
  aim: Aim;
  surface: PlantCareSurface;
  scope: TraceScope;
  revision: number;
}

/** The spot with the clearest way down to it, nearest to the hand first; else the pot's middle. */
function chooseAim(middle: Aim, surface: PlantCareSurface, scope: TraceScope): Aim {
  const { grip } = gripFrame(middle, 1);
  const spots = surface.soil.spots.map(({ point }) => point);
  let onLeaves: Aim | undefined;
  for (const spot of spots.sort((a, b) => a.distanceTo(grip) - b.distanceTo(grip))) {
    const aim = { ...middle, spot };
    const impact = impactOf(scope.trace(jetOf(gripFrame(aim, 1))), surface);
    if (impact === "soil") return aim;
    if (impact) onLeaves ??= aim;
  }
  return onLeaves ?? middle;
}

/**
 * Chooses where on a plant's soil to pour. It aims from the plant's station, not from wherever the
 * resident is on its way there, so the choice holds until plant or surroundings change.
 */
export function createWateringPlanner(height: number, without: readonly Object3D[]) {
  const plans = new WeakMap<ActionAnchor, WateringPlan>();
  return (roomRoot: Object3D, anchor: ActionAnchor, { surface, profile }: ReadyPlan) => {
    const station = anchor.position ?? anchor.approach;
    const kept = plans.get(anchor);
    const isGood = kept?.surface.soil === surface.soil && kept.aim.station.equals(station);
    if (isGood && kept.revision === kept.scope.revision()) return kept;
    const pot = surface.point;
    const scope = openTraceScope(roomRoot, anchor, pot, without);
    const middle = { station: station.clone(), pot, spot: pot, profile, height };
    const aim = chooseAim(middle, surface, scope);
    const plan: WateringPlan = { aim, surface, scope, revision: scope.revision() };
    plans.set(anchor, plan);
    return plan;
  };
}
