import { Vector3 } from "three";
import type { Plant } from "../../body/plant-care/care-surface.ts";
import { inspectPlantWateringReach } from "../../body/plant-care/presence-plant-care-pose.ts";
import { anchorOf } from "../../room-model/furniture-lookups.ts";
import {
  type FurnitureAnchor,
  floorHeightAt,
  type ResidentRoom,
} from "../../room-model/resident-room.ts";

type Floor = Parameters<typeof floorHeightAt>[0];

/** The plant's anchor, or else its piece of furniture. */
export const plantOf = (room: ResidentRoom, key: string): Plant | undefined =>
  anchorOf<FurnitureAnchor>(room.anchors, "plant", key) ??
  room.furniture.find((item) => item.key === key);

/** Why a resident of this height can't water the plant, or null. */
export function plantRefusal(plant: Plant, height: number | undefined, room: Floor) {
  const floorY = floorHeightAt(room, plant.bounds.getCenter(new Vector3()));
  return inspectPlantWateringReach(plant, { height, floorY }).reason;
}

export const plantWithinReach = (plant: Plant, { height }: { height?: number }, room: Floor) =>
  plantRefusal(plant, height, room) === null;
