import { createHash } from "node:crypto";
import type { PlazaWireRow, WorldRoom } from "../world-format.ts";

export function buildRows(rooms: WorldRoom[], count: number, covers: string[][]): PlazaWireRow[] {
  return Array.from({ length: count }, (_, index) => {
    const room = index % rooms.length;
    const id = createHash("sha256").update(`row ${index}`).digest("hex");
    const cover = covers[room]![Math.floor(index / rooms.length) % covers[room]!.length]!;
    return {
      publication_id: `${id.slice(0, 8)}-${id.slice(8, 12)}-7${id.slice(13, 16)}-8${id.slice(17, 20)}-${id.slice(20, 32)}`,
      public_share_id: id.slice(32),
      title: `${rooms[room]!.title} ${index + 1}`,
      public_share_url: null,
      elements: [{ id: "wood" }],
      is_featured: index < 3,
      featured_rank: index < 3 ? index + 1 : 0,
      can_apply: false,
      favorite_count: 10 + index,
      comment_count: 0,
      cover_url: cover,
      author: { nickname: "小林", source: "seed" },
      published_at: new Date(Date.UTC(2026, 8, 1) - index * 3_600_000).toISOString(),
      music: null,
    };
  });
}
