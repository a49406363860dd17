import type { Vector3 } from "three";
import { nominatePlantWateringStation } from "../../../body/plant-care/presence-plant-care-pose.ts";
import { yawTowards } from "../../../body/standing.ts";
import { pieceGeometry } from "../../../body/surfaces/piece-geometry.ts";
import type { ActionAnchor } from "../../../room-model/action-request.ts";
import type { FurnitureItem } from "../../../room-model/resident-room.ts";
import { centreOf } from "../furniture-measures.ts";
import type { PlacementTarget, VariantOptions } from "../placement-types.ts";
import { type PlacementSite, type PointRoomState, type RoomTask, slicing } from "../room-state.ts";
import { beginVariant } from "../target-ownership.ts";
import { approachBy, bodyHeight, exitPoint, wateringReach } from "./exit-points.ts";

/** Why the resident can't water a plant. The reach test alone would index it in one long task. */
export async function plantRefusal(room: PlacementSite, plant: FurnitureItem, task: RoomTask) {
  await pieceGeometry(plant.nodes).prepare(slicing(room, task));
  task.check();
  return wateringReach(room, plant).reason;
}

/** Where and how somebody who comes from `approach` stands to water the plant. */
export function wateringStance(room: PlacementSite, plant: FurnitureItem, approach: Vector3) {
  const { surface } = wateringReach(room, plant, approach);
  const station = nominatePlantWateringStation({ surface, approach, height: bodyHeight(room) });
  return { position: station ?? approach.clone(), yaw: yawTowards(approach, centreOf(plant)) };
}

/** The same plant from the next place to stand. */
export async function preparePlantVariant(
  room: PointRoomState,
  previous: ActionAnchor,
  options: VariantOptions,
): Promise<PlacementTarget | null> {
  const work = beginVariant(room, "plant", previous, options);
  if (!work) return null;
  const { task, base } = work;
  task.check();
  // A plan's approach is none of the probes.
  const afterPoint = room.verifiedPlanAnchors.has(previous) ? undefined : previous.approach;
  const exit = await exitPoint(room, base, task, { afterPoint });
  if (!exit) return null;
  return work.register({ ...approachBy(room, exit), ...wateringStance(room, base, exit.point) });
}
