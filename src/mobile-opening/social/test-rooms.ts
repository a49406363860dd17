import type { RoomEntry } from "../feed/plaza-rooms.ts";

export const shareId = (digit: string | number) => String(digit).repeat(32);

export const catalogRoom = (digit: string | number = "a"): RoomEntry => ({
  id: shareId(digit),
  title: "客厅",
  source: { kind: "catalog", id: shareId(digit) },
});

export function publishedRoom(digit: string | number = "a", more: Partial<RoomEntry> = {}) {
  const id = shareId(digit);
  const publicationId = [8, 4, 4, 4, 12].map((length) => id.slice(0, length)).join("-");
  const source = { kind: "plaza" as const, id, publicationId };
  return { id, title: "客厅", publicationId, source, ...more } as RoomEntry;
}
