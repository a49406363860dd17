import { Box3, Vector3 } from "three";
import { passes } from "../../../lib/passes.ts";
import { scanFloor } from "../../geometry/presence-geometry-runtime.ts";
import { isFinitePoint, STANDING_LIFT } from "../../room-model/floor-graph-port.ts";
import {
  blocked,
  carries,
  FOOTPRINT_RADIUS,
  footprintUnder,
  GEOMETRY_EVIDENCE,
  inspectLegacyPlacementStanding,
  isWellInside,
  PLAN_EVIDENCE,
} from "./legacy-placement-standing.ts";
import type { StandingVerdict } from "./placement-types.ts";
import { type PlacementSite, type RoomTask, slicing } from "./room-state.ts";

export const OWNER_CHANGED = "legacy-point-owner-or-geometry-changed";

/** An upright box around a point, `reach` to each side. */
export const columnAt = ({ x, z }: Vector3, reach: number, bottom: number, top: number) =>
  new Box3(new Vector3(x - reach, bottom, z - reach), new Vector3(x + reach, top, z + reach));

/** A point that is let pass without a query. */
export const vouchedFor = (point: Vector3, scope: string, evidence = GEOMETRY_EVIDENCE) =>
  ({
    status: "supported",
    point: point.clone(),
    y: point.y - STANDING_LIFT,
    evidence,
    scope,
  }) satisfies StandingVerdict;

const isPlanExit = ({ verifiedPlanExits }: PlacementSite, point: Vector3) =>
  verifiedPlanExits.some((exit) => exit.distanceToSquared(point) < 1e-10);

export function inspectFloor(room: PlacementSite, point: Vector3): StandingVerdict {
  if (!passes(room.check)) return { ...blocked(OWNER_CHANGED), status: "unsupported" };
  if (!isFinitePoint(point)) return inspectLegacyPlacementStanding(point, room);
  if (isPlanExit(room, point)) return vouchedFor(point, "verified-exit", PLAN_EVIDENCE);
  if (!room.walkingContact) return inspectLegacyPlacementStanding(point, room);
  const floor = room.options.movementFloor?.(point);
  return floor?.status === "supported" && Number.isFinite(floor.y)
    ? { ...floor, point: point.clone() }
    : blocked(floor?.reason || "legacy-point-movement-floor-unavailable");
}

/** The root point of the walking floor at the same x and z. */
export function walkingFloorPoint(room: PlacementSite, point: Vector3): Vector3 | null {
  if (!room.walkingContact || !isFinitePoint(point)) return null;
  const floor = room.options.movementFloor?.(point);
  room.check();
  if (floor?.status !== "supported" || !Number.isFinite(floor.y)) return null;
  return new Vector3(point.x, floor.y + STANDING_LIFT, point.z);
}

/** Indexes, in slices, all that a later query of a region needs. */
export async function indexRegion(
  room: PlacementSite,
  region: Box3,
  task: RoomTask,
): Promise<void> {
  const { geometry } = room;
  const meshKeys = geometry.batch(() =>
    geometry
      .meshDescriptors()
      .filter(({ queryBounds }) => queryBounds.intersectsBox(region))
      .map(({ meshKey }) => meshKey),
  );
  await geometry.prepare({ meshKeys, ...slicing(room, task) });
  task.check();
}

/** Indexes, in slices, what `inspectFloor` would otherwise index at once. It decides nothing. */
export async function prepareStandingIndices(room: PlacementSite, point: Vector3, task: RoomTask) {
  task.check();
  if (room.walkingContact || !isFinitePoint(point)) return;
  if (isPlanExit(room, point) || !isWellInside(point, room.bounds)) return;
  const lowest = scanFloor(room.geometry, room.bounds);
  await indexRegion(room, columnAt(point, FOOTPRINT_RADIUS, lowest, point.y + 0.032), task);
  const ground = footprintUnder(point, room);
  if (!ground || !carries(ground, point, room.floorY)) return;
  await indexRegion(room, columnAt(point, 0.24, ground.y + 0.045, ground.y + 1.73), task);
}

export async function inspectPreparedFloor(room: PlacementSite, point: Vector3, task: RoomTask) {
  await prepareStandingIndices(room, point, task);
  return inspectFloor(room, point);
}
