// Not built yet: the reader of a room's furniture action plan. It finds no plan in any room.
import type { RoomBuildOptions, RoomContext } from "../room-model/room-context.ts";
import type { FurnitureActionPlan } from "./furniture-action-plan-artifact.ts";

export async function readFurnitureActionPlan(
  _context: RoomContext,
  _options: Pick<RoomBuildOptions, "signal" | "current" | "reader">,
): Promise<FurnitureActionPlan | null> {
  return null;
}
