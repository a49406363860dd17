import type { RoomEntry } from "../feed/plaza-rooms.ts";
import { roomPetIds } from "../feed/room-cast.ts";
import { getRoomVisitorPets, MAX_PETS } from "./companion-selection.ts";

/**
 * Ids of the pets of a room, at most three: its author's, then those that the visitor brings. Given
 * `personalIds` stand for the visitor's and come first. Without a catalogue no id is checked.
 */
export function resolveScenePetIds(
  room: RoomEntry | undefined,
  catalog: readonly { id: string; motionLibrary: string }[] | null = null,
  personalIds?: readonly string[],
): string[] {
  const allowed = (ids: readonly string[]) =>
    ids.filter((id) => !catalog || catalog.some((choice) => choice.id === id));
  const cast = catalog
    ? roomPetIds(room, catalog)
    : (room?.companions?.pets ?? []).map((pet) => pet.runtime_key);
  const ids = personalIds
    ? [...allowed(personalIds), ...cast]
    : [...cast, ...allowed(getRoomVisitorPets(room?.id))];
  return [...new Set(ids)].slice(0, MAX_PETS);
}
