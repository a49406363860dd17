// Not built yet: the pets of a room. Without them every room is shown as one without pets.
import type { RoomEntry } from "../feed/plaza-rooms.ts";

/** Ids of the pets that the room's cast and its visitor bring, at most three. */
export function resolveScenePetIds(_room: RoomEntry | undefined, _visitor?: unknown): string[] {
  return [];
}
