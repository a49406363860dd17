/*
 * Decides whether a body can stand at one point, without asking how it would get there. The tests
 * run from cheap to costly: usable numbers, distance to the bounds, a level surface under the
 * footprint, then free room for the body. The first that fails names the reason, and a supported
 * verdict carries the height of the surface, not of the point.
 */
import type { Box3, Vector3 } from "three";
import {
  findLevelSupport,
  type GeometryQueries,
  type SurfaceHit,
} from "../../geometry/presence-geometry-runtime.ts";
import { isFinitePoint } from "../../room-model/floor-graph-port.ts";
import type { RefusedPlacement, StandingVerdict } from "./placement-types.ts";

export const GEOMETRY_EVIDENCE = "legacy-point-placement-geometry";
export const PLAN_EVIDENCE = "offline-furniture-action-plan";
/** Metres, as all here. */
export const FOOTPRINT_RADIUS = 0.18;
/** How deep a placed body may graze what is beside it. */
export const CONTACT_DEPTH = 0.04;

export interface StandingGround {
  geometry: GeometryQueries;
  bounds: Box3;
  floorY: number;
  evidence?: string;
}

export const blocked = (reason: string, evidence = GEOMETRY_EVIDENCE): RefusedPlacement => ({
  status: "blocked",
  reason,
  evidence,
});

/**
 * The whole footprint has to fit, and its edge may touch the bounds: between 0 and 4, x may go
 * from 0.18 to 3.82. Height plays no part.
 */
export const isWellInside = ({ x, z }: Vector3, { min, max }: Box3) =>
  Math.min(x - min.x, max.x - x, z - min.z, max.z - z) >= FOOTPRINT_RADIUS;

/**
 * The lookup starts 0.03 above the point, so one that has sunk slightly is still above its floor:
 * from -0.02 it starts at 0.01.
 */
export const footprintUnder = ({ x, y, z }: Vector3, { geometry, bounds }: StandingGround) =>
  findLevelSupport(geometry, bounds, x, z, y + 0.03, 0, FOOTPRINT_RADIUS);

/** Whether a footprint is the room's own floor, and right under the point. */
export function carries(footprint: SurfaceHit, point: Vector3, floorY: number): boolean {
  const gap = point.y - footprint.y;
  // Furniture never counts as floor, however flat it is, nor does architecture more than 0.08 from
  // the room's floor height.
  const isFloor = footprint.kind === "architecture" && Math.abs(footprint.y - floorY) <= 0.08;
  // A point may lie up to 0.03 below the surface or 0.08 above it.
  return isFloor && gap >= -0.03 && gap <= 0.08;
}

/** Whether a body can stand at a point: level floor and free room, without any step. */
export function inspectLegacyPlacementStanding(
  point: Vector3,
  ground: StandingGround,
): StandingVerdict {
  const { geometry, bounds, floorY, evidence = GEOMETRY_EVIDENCE } = ground;
  if (!isFinitePoint(point)) return blocked("legacy-point-floor-invalid", evidence);
  if (!geometry || !bounds || !Number.isFinite(floorY)) {
    return blocked("legacy-point-static-query-unavailable", evidence);
  }
  if (!isWellInside(point, bounds)) return blocked("legacy-point-outside-room", evidence);
  const footprint = footprintUnder(point, ground);
  if (!footprint) return blocked("legacy-point-no-floor", evidence);
  const { y } = footprint;
  // The body is measured from the surface that was found. It runs only after the footprint has
  // passed.
  return carries(footprint, point, floorY) && geometry.bodyClear(point.x, point.z, y, CONTACT_DEPTH)
    ? { status: "supported", y, bodyClear: true, evidence }
    : blocked("legacy-point-floor-or-body-blocked", evidence);
}
