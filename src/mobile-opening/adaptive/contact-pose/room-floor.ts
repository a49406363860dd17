import type { ResidentRoom } from "../../room-model/resident-room.ts";
import type { FloorAnchor } from "./anchors.ts";

/** A host's first room has none of these yet. */
type Room = Partial<Pick<ResidentRoom, "floorY" | "graph" | "actionGeometry" | "furniture">>;

export const geometryRevision = (room: Room) => room.actionGeometry?.getRevision() ?? null;

/** The room's floor as it is now, at the height of `given` if that names one. */
export const roomFloor = (room: Room, given?: FloorAnchor | null): FloorAnchor => ({
  ...given,
  floorY: given?.floorY ?? room.floorY ?? room.graph?.floorY,
  poseGeometry: room.actionGeometry,
  navigationGraph: room.graph,
  furniture: room.furniture,
});
