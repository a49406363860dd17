// Not built yet: crouching at a plant. Every plant is refused.
import type { Mesh, Quaternion, Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";

interface Plant {
  nodes: Mesh[];
  approach: Vector3;
}

export interface PlantCarePlan {
  status: string;
  reason?: string | null;
}

export interface PlantCareDiagnostic {
  status: string;
  reason?: string | null;
  weight?: number;
}

export interface WateringToolTarget {
  target: Vector3;
  palmOffset: Vector3;
  quaternion: Quaternion;
  weight: number;
  tool: true;
}

export interface LegacyPlantCarePose {
  prepare(plant: Plant): PlantCarePlan;
  apply(plant: Plant, weight: number, clock: number, tool?: WateringToolTarget | null): void;
  orientation(plant: Plant): Quaternion | null;
  readonly diagnostic: PlantCareDiagnostic | null;
}

export function createLegacyPlantCarePose(_character: Character): LegacyPlantCarePose {
  return {
    prepare: () => ({ status: "unavailable", reason: "plant-care-reach-unavailable" }),
    apply() {},
    orientation: () => null,
    diagnostic: null,
  };
}
