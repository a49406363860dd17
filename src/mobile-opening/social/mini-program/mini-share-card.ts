// Not built yet: the share card that the phone shell's share menu reads from the address.
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import type { ShareEntry } from "../../reads/share-locator.ts";

/** Names a room to everybody; empty for a room that cannot be shared. */
export interface MiniShareLocator {
  id?: string;
  source?: string;
  p?: string;
}

export function miniShareLocator(
  _room: RoomEntry | undefined,
  _entry: ShareEntry | null | undefined,
): MiniShareLocator {
  return {};
}

export function syncMiniShareCard(
  room: RoomEntry | undefined,
  entry: ShareEntry | null | undefined,
): MiniShareLocator {
  return miniShareLocator(room, entry);
}
