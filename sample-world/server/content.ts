import { officialRooms } from "../../src/mobile-opening/feed/official-rooms.ts";
import type { WorldIndex } from "../world-format.ts";

/** The page's own catalogue: the official rooms, which links without a source name by their id. */
export function sceneCatalog({ rows, results }: WorldIndex): Response {
  const scenes = officialRooms.flatMap(({ id, sourceKey, source }) => {
    const row = rows.find(({ public_share_id }) => public_share_id === id);
    if (!row) return [];
    const { model_url, states } = results[row.publication_id]!;
    return {
      publication_status: "published",
      generation_status: "ready",
      external_id: sourceKey,
      share_id: id,
      category: sourceKey.split(":")[0],
      name: source,
      states,
      results_url: new URL("results.json", model_url).href,
    };
  });
  return Response.json({ schema_version: 1, count: scenes.length, scenes });
}

/**
 * The start-up photographs: covers of the sample rooms. The page takes pictures over https only,
 * so that a server without it says honestly that it has none.
 */
export function startupArt(world: WorldIndex, origin: string): Response {
  if (!origin.startsWith("https:")) return new Response(null, { status: 404 });
  const covers = new Set(world.rows.flatMap(({ cover_url }) => cover_url ?? []));
  const items = [...covers].slice(0, 12).map((cover, order) => ({
    id: `cover-${order + 1}`,
    image_url: origin + new URL(cover).pathname,
    theme: "any",
    order,
  }));
  return Response.json({
    schema_version: 1,
    product: "tolvane",
    revision: `sample-${world.seed}`,
    selection: "first",
    items,
  });
}

/** No newer package was ever published here. */
export const packageReleases = () => Response.json({ schemaVersion: 1, releases: [] });

/** One weather for every place: a few clouds, as a code of the usual WMO table. */
export const weather = () => Response.json({ code: 2, temperature: 21 });
