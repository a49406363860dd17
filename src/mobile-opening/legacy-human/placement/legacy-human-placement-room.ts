// Not built yet: the room that places the resident. No room can be built.
import type { Vector3 } from "three";
import type { RoomContext } from "../../room-model/room-context.ts";
import type { PlacementRoomOptions, PointPlacementRoom } from "./placement-types.ts";

export async function prepareLegacyHumanPlacementRoom(
  _context: RoomContext,
  _spawn: Vector3,
  _options: PlacementRoomOptions = {},
): Promise<PointPlacementRoom> {
  throw new Error("legacy-point-room-input-unavailable");
}
