import { createHash } from "node:crypto";
import { deploymentOrigins } from "../../src/distribution/deployment-origins.ts";
import { officialRooms } from "../../src/mobile-opening/feed/official-rooms.ts";
import { elementDefinitions } from "../../src/mobile-opening/feed/room-elements.ts";
import type { PlazaWireRow, WorldRoom } from "../world-format.ts";

/** Where earlier releases published the covers that ship with the page; the page takes its own. */
const RELEASED_COVERS = `${deploymentOrigins.makerWeb}/Marquil-mobile/mobile-opening-v429/thumbnails/`;

/** The official rooms first, then as many others as the catalogue needs. */
export function buildRows(rooms: WorldRoom[], count: number, covers: string[][]): PlazaWireRow[] {
  return Array.from({ length: count }, (_, index) => {
    const room = index % rooms.length;
    const id = createHash("sha256").update(`row ${index}`).digest("hex");
    const cover = covers[room]![Math.floor(index / rooms.length) % covers[room]!.length]!;
    const official = officialRooms[index];
    const elements = official?.elements ?? [
      elementDefinitions[index % elementDefinitions.length]!.id,
    ];
    return {
      publication_id: `${id.slice(0, 8)}-${id.slice(8, 12)}-7${id.slice(13, 16)}-8${id.slice(17, 20)}-${id.slice(20, 32)}`,
      public_share_id: official?.id ?? id.slice(32),
      title: official?.source ?? `${rooms[room]!.title} ${index + 1}`,
      public_share_url: null,
      elements: elements.map((element) => ({ id: element })),
      is_featured: index < 3,
      featured_rank: index < 3 ? index + 1 : 0,
      can_apply: false,
      favorite_count: 10 + index,
      comment_count: 0,
      cover_url: official ? `${RELEASED_COVERS}${official.id}.webp` : cover,
      author: { nickname: "小林", source: "seed" },
      published_at: new Date(Date.UTC(2026, 8, 1) - index * 3_600_000).toISOString(),
      music: null,
    };
  });
}
