import { Box3, type Object3D, Vector3 } from "three";
import { clamp } from "../../../lib/numbers.ts";
import type { PlacementOccupant } from "../../room-model/room-context.ts";
import { isOccupantCylinder } from "../human-placement-occupants.ts";
import { offsetFrom } from "./furniture-measures.ts";
import { blocked } from "./legacy-placement-standing.ts";
import type { PlacementTarget, RefusedPlacement } from "./placement-types.ts";
import { columnAt } from "./room-floor.ts";
import type { PlacementSite } from "./room-state.ts";

export const OCCUPIED = "legacy-point-occupied";

function readOccupants({ options }: PlacementSite): readonly PlacementOccupant[] | null {
  try {
    const rows = options.getOccupants?.();
    return Array.isArray(rows) ? rows : null;
  } catch {
    return null;
  }
}

function standsIn({ min, max }: Box3, { position, radius, minY, maxY }: PlacementOccupant) {
  const { x, z } = position;
  const distance = Math.hypot(x - clamp(x, min.x, max.x), z - clamp(z, min.z, max.z));
  return maxY >= min.y && minY <= max.y && distance < radius;
}

/** Null when no other person is in the box. Pets keep nobody from a place. */
export function occupancyClear(
  room: PlacementSite,
  box: Box3,
  character?: { root: Object3D } | null,
): RefusedPlacement | null {
  const rows = readOccupants(room);
  if (!rows) return blocked("legacy-point-occupancy-unavailable");
  for (const row of rows) {
    if (row?.root && row.root === character?.root) continue;
    if (!row || !isOccupantCylinder(row)) return blocked("legacy-point-occupancy-invalid");
    if (row.kind === "pet" || !standsIn(box, row)) continue;
    const { position, radius, minY, maxY } = row;
    room.diagnostics.lastOccupancy = {
      box: { min: box.min.toArray(), max: box.max.toArray() },
      occupant: { position: position.toArray(), radius, minY, maxY },
    };
    return blocked(OCCUPIED);
  }
  return null;
}

export const standingBox = (point: Vector3, floorY: number, height = 1.8) =>
  columnAt(point, 0.23, floorY + 0.02, floorY + height);

/** The room that a body will need on a target, before it is posed. */
export function targetBox(target: PlacementTarget, isBed: boolean): Box3 {
  const { position, surface, quaternion } = target;
  if (surface === undefined) return columnAt(position, 0.3, position.y, position.y + 1.8);
  if (!isBed || !quaternion) return columnAt(position, 0.3, surface + 0.02, surface + 1.05);
  const head = new Vector3(0, 1, 0).applyQuaternion(quaternion);
  const side = new Vector3(1, 0, 0).applyQuaternion(quaternion);
  const box = new Box3().setFromPoints(
    [0, 1.65].flatMap((along) =>
      [-0.25, 0.25].map((across) => offsetFrom(position, [head, side], along, across)),
    ),
  );
  [box.min.y, box.max.y] = [surface + 0.015, surface + 0.45];
  return box;
}
