/** Where a resident might stand to water. Floor, route and reach are the caller's to prove. */
import { Vector3 } from "three";
import { DEFAULT_HEIGHT, isFinitePoint, STANDING_LIFT } from "../standing.ts";

/** In body heights. */
const RINGS = [0.09, 0.12, 0.15, 0.18, 0.21, 0.24, 0.28, 0.3];
const STATION_DISTANCE = 0.3;
/** 0, +1, -1, +2 … +16 sixteenths of a half turn. */
const TURNS = Array.from(
  { length: 32 },
  (_, at) => ((at % 2 ? 1 : -1) * Math.ceil(at / 2) * Math.PI) / 16,
);

const isHeight = (height: number) => Number.isFinite(height) && height > 0;

export interface PlantApproachOptions {
  /** The point on the soil. */
  surface: Vector3 | null | undefined;
  from: Vector3 | null | undefined;
  height?: number;
  floorY: number;
}

/** Rings around the pot from the inside out, each beginning on the side of `from`. */
export function plantApproachCandidates(options: PlantApproachOptions): Vector3[] {
  const { surface, from, height = DEFAULT_HEIGHT, floorY } = options;
  const isValid = isHeight(height) && Number.isFinite(floorY);
  if (!isValid || !isFinitePoint(surface) || !isFinitePoint(from)) return [];
  const facing = Math.atan2(from.z - surface.z, from.x - surface.x);
  return RINGS.flatMap((ring) =>
    TURNS.map(
      (turn) =>
        new Vector3(
          surface.x + Math.cos(facing + turn) * ring * height,
          floorY + STANDING_LIFT,
          surface.z + Math.sin(facing + turn) * ring * height,
        ),
    ),
  );
}

export interface WateringStationOptions {
  surface: { status: string; point?: Vector3 | null } | null | undefined;
  approach: Vector3 | null | undefined;
  height?: number;
}

/** The approach, drawn in to the pot if it is too far off. */
export function nominatePlantWateringStation(options: WateringStationOptions): Vector3 | null {
  const { surface, approach, height = DEFAULT_HEIGHT } = options;
  const pot = surface?.status === "measured" ? surface.point : null;
  if (!isFinitePoint(pot) || !isFinitePoint(approach) || !isHeight(height)) return null;
  const offset = approach.clone().sub(pot).setY(0);
  const farthest = STATION_DISTANCE * height;
  if (offset.length() <= farthest) return approach.clone();
  return offset.setLength(farthest).add(pot).setY(approach.y);
}
