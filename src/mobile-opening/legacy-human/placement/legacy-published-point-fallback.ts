// Not built yet: furniture targets that a walking room prepares on demand. Nothing is installed.
import type { ResidentRoom, WalkingRoom } from "../../room-model/resident-room.ts";
import type { RoomBuildOptions, RoomContext } from "../../room-model/room-context.ts";
import type { FurnitureActionPlan } from "../furniture-action-plan-artifact.ts";
import type { PreparedTargets } from "../point-room-port.ts";

export function installPublishedPointFallback(
  _room: WalkingRoom,
  _context: RoomContext,
  _options: RoomBuildOptions & { actionPlan?: FurnitureActionPlan | null },
): void {}

export const publishedPointFallback = (_room: ResidentRoom): PreparedTargets | null => null;
