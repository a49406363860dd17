// Not built yet: the watering can. The plant is tended with an empty hand.
import type { Object3D } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import type {
  PlantCareDiagnostic,
  PlantCarePlan,
  WateringToolTarget,
} from "../../body/plant-care/legacy-plant-care-pose.ts";
import type { ActionAnchor, ActionRequest, RequestToken } from "../action-request.ts";

export interface PlantWateringOptions {
  roomRoot?: Object3D | null;
  scene?: Object3D | null;
  isCurrent?(): boolean;
  onChange?(): void;
}

export interface PlantWateringFact {
  phase: string;
  reason?: string | null;
  targetKey?: string | null;
  requestToken?: RequestToken | null;
  completed?: boolean;
  contactSeconds?: number;
}

export interface WateringFrame {
  request?: ActionRequest | null;
  anchor?: ActionAnchor | null;
  phase?: "approach" | "enter" | "exit" | "contact";
  weight?: number;
  dt?: number;
  time?: number;
  plan?: PlantCarePlan;
  exitProgress?: number;
}

export interface LegacyPlantWatering {
  preview(
    anchor: ActionAnchor,
    plan: PlantCarePlan,
  ): { status: string; reason?: string | null; toolTarget?: WateringToolTarget };
  before(frame: WateringFrame): WateringToolTarget | null;
  after(diagnostic: PlantCareDiagnostic | null): void;
  inactive(reason: string): void;
  bindRequest(request: ActionRequest, token: RequestToken): void;
  dispose(): void;
  readonly diagnostic: PlantWateringFact | null;
}

export function createLegacyPlantWatering(
  _character: Character,
  _options: PlantWateringOptions,
): LegacyPlantWatering {
  return {
    preview: () => ({ status: "unavailable", reason: "watering-host-unavailable" }),
    before: () => null,
    after() {},
    inactive() {},
    bindRequest() {},
    dispose() {},
    diagnostic: null,
  };
}
