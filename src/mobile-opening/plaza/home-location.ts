// Not built yet: the visitor's distance to the shown room. The public place is given as it stands.
import type { RoomEntry } from "../feed/plaza-rooms.ts";
import type { LocationRecord } from "./location-presentation.ts";

export function createHomeLocationFeed(_options: { onChange(room: RoomEntry): void }) {
  return {
    read: (room: RoomEntry | undefined): LocationRecord | null | undefined =>
      room?.community?.location,
    dispose() {},
  };
}

export type HomeLocationFeed = ReturnType<typeof createHomeLocationFeed>;
