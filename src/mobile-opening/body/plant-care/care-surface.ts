/** Where a plant wants its water, and whether a standing body gets a can over that. */
import type { Box3, Mesh, Vector3 } from "three";
import { finiteOr } from "../../../lib/numbers.ts";
import { DEFAULT_HEIGHT, STANDING_LIFT } from "../standing.ts";
import { findPotSoil, type PotSoil, type SoilSpot } from "./pot-soil.ts";

export interface Plant {
  nodes: readonly Mesh[];
  bounds: Box3;
  floorY?: number;
  approach?: Vector3;
  /** Where the resident stands while watering; the approach unless given. */
  position?: Vector3;
}

export interface PlantCareSurface extends SoilSpot {
  status: "measured";
  soil: PotSoil;
  /** Of the floor from which the plant is tended. */
  floorY: number;
  /** Of the highest leaf. */
  topY: number;
}

export interface PlantCareProfile {
  pose: "crouched-care" | "standing-care";
  /** Metres by which the pelvis sinks and goes back. */
  crouch: number;
  setBack: number;
  /** Radians by which the trunk leans forward, and the can when it pours. */
  lean: number;
  tilt: number;
  /** Metres from the body's middle to the hand with the can. */
  handAside: number;
  /** Metres from the pouring rose down to the soil. */
  pourHeight: number;
}

export interface CareBody {
  height?: number | null;
  floorY?: number | null;
}

export type PlantWateringReach =
  | { status: "ready"; reason: null; surface: PlantCareSurface; profile: PlantCareProfile }
  | { status: "unavailable"; reason: string; surface: PlantCareSurface | null; profile: null };

/** Heights of the soil above the floor, in body heights. */
const SOIL = { lowest: -0.05, upright: 0.36, highest: 0.66 };
/** A bow would put the face into the leaves of a plant that is taller than this. */
const TALL = 0.7;

/** The middle of the pot's soil, or null. Without a known floor the plant is taken to stand on it. */
export function measurePlantCareSurface(
  plant: Plant,
  body: CareBody = {},
): PlantCareSurface | null {
  const soil = findPotSoil(plant.nodes);
  if (!soil) return null;
  const underfoot = plant.approach ? plant.approach.y - STANDING_LIFT : plant.bounds.min.y;
  const floorY = finiteOr(body.floorY, finiteOr(plant.floorY, underfoot));
  const [middle] = soil.spots;
  const topY = plant.bounds.max.y;
  return { ...middle, point: middle.point.clone(), status: "measured", soil, floorY, topY };
}

/** The lower the soil, the deeper the bow. Null when it is out of reach. */
export function plantCareProfile(
  surface: PlantCareSurface | null | undefined,
  height: number = DEFAULT_HEIGHT,
): PlantCareProfile | null {
  if (!surface) return null;
  const level = (surface.point.y - surface.floorY) / height;
  if (!(level >= SOIL.lowest && level <= SOIL.highest)) return null;
  if (level >= SOIL.upright) {
    const can = { tilt: 0.82, handAside: 0.2 * height, pourHeight: 0.1 };
    return { pose: "standing-care", crouch: 0, setBack: 0, lean: 0.04, ...can };
  }
  const depth = 1 - level / SOIL.upright;
  const isTall = surface.topY - surface.floorY > TALL * height;
  return {
    pose: "crouched-care",
    crouch: 0.13 * depth * depth * height,
    setBack: 0.11 * depth * height,
    lean: 0.04 + (isTall ? 0.3 : 0.85) * depth,
    tilt: 1,
    handAside: 0.17 * height,
    pourHeight: isTall ? 0.19 : 0.15,
  };
}

export function inspectPlantWateringReach(plant: Plant, body: CareBody = {}): PlantWateringReach {
  const surface = measurePlantCareSurface(plant, body);
  const profile = plantCareProfile(surface, finiteOr(body.height, DEFAULT_HEIGHT));
  if (surface && profile) return { status: "ready", reason: null, surface, profile };
  const reason = surface ? "plant-soil-out-of-reach" : "plant-soil-unmeasured";
  return { status: "unavailable", reason, surface, profile: null };
}
