/** The data files about people that lie beside the page's modules, made from the world's ids. */
import { createHash } from "node:crypto";
import { isRecord } from "../../src/lib/strict-records.ts";
import { officialRooms } from "../../src/mobile-opening/feed/official-rooms.ts";
import type { PlazaWireRow, WorldIndex } from "../world-format.ts";
import { unpublishedRow } from "./content.ts";
import { sampleComments } from "./sample-comments.ts";

function inspirationMap(rows: PlazaWireRow[]) {
  const mappings = rows.map((row) => ({
    share_id: row.public_share_id,
    inspiration_id: row.gift_box_id ?? null,
  }));
  return { environment: "prod", mappings };
}

function authorCatalog(rows: PlazaWireRow[]) {
  const names = new Set(rows.map(({ author }) => String(author.nickname)));
  const authors = [...names].map((nickname) => ({
    id: `author_${createHash("sha256").update(nickname).digest("hex").slice(0, 32)}`,
    nickname,
    scene_ids: rows
      .filter((row) => row.author.nickname === nickname)
      .map((row) => row.public_share_id),
  }));
  return { authors };
}

/** A scene of this catalogue must have music by day and by night, and from the model store. */
function communityCatalog(rows: PlazaWireRow[], modelStore: string) {
  const tracks = new Map<string, object>();
  const trackId = (track: Record<string, unknown>, period: string) => {
    const id = `${period}:${track.url}`;
    const url = modelStore + new URL(String(track.url)).pathname;
    tracks.set(id, { ...track, id, period, url });
    return id;
  };
  const scenes = rows.flatMap((row) => {
    const { day, night } = row.music ?? {};
    if (!isRecord(day) || !isRecord(night)) return [];
    return {
      scene_id: row.public_share_id,
      description: [...(row.description ?? "")].slice(0, 15).join(""),
      location_id: "showroom",
      favorites: row.favorite_count,
      comments: sampleComments(row.publication_id, 3, 0).map(({ content, author }) => ({
        text: content[0],
        nickname: author.nickname,
        source: "generated_seed",
      })),
      music: { day: trackId(day, "day"), night: trackId(night, "night") },
    };
  });
  const locations = [{ id: "showroom", city: "杭州" }];
  return { count: scenes.length, scenes, locations, tracks: [...tracks.values()] };
}

const files = new Map<string, (rows: PlazaWireRow[], modelStore: string) => object>([
  ["/mobile-opening/scene-inspiration-map.json", inspirationMap],
  ["/mobile-opening/author-catalog.json", authorCatalog],
  ["/mobile-opening/community-catalog.json", communityCatalog],
]);

/** They speak of the page's own catalogue, the official rooms. */
export function socialFile(
  path: string,
  world: WorldIndex,
  modelStore: string,
): Response | undefined {
  const make = files.get(path);
  if (!make) return undefined;
  const official = world.rows.filter((row) =>
    officialRooms.some(({ id }) => id === row.public_share_id),
  );
  return Response.json({
    schema_version: 1,
    ...make([...official, unpublishedRow(world)], modelStore),
  });
}
