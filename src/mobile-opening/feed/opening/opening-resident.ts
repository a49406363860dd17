import { checkAborted } from "../../reads/share-client.ts";
import type { RoomEntry } from "../plaza-rooms.ts";
import { loadPlazaResident, type PlazaCastOptions } from "../plaza-scenes.ts";
import type { RoomResident } from "../room-cast.ts";

/**
 * The resident that a room's public share prescribes. Rooms without a public record have none, and
 * nobody is put in its place.
 */
export async function loadOpeningResident(
  room: RoomEntry,
  {
    signal,
    read = loadPlazaResident,
    ...options
  }: PlazaCastOptions & { read?: typeof loadPlazaResident } = {},
): Promise<RoomResident | undefined> {
  checkAborted(signal);
  if (!room.publicationId && room.source.kind !== "ruskel_tool") return undefined;
  const resident = await read(room, { ...options, signal });
  checkAborted(signal);
  return resident;
}
