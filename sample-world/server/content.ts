import { officialRooms } from "../../src/mobile-opening/feed/official-rooms.ts";
import type { PlazaWireRow, WorldIndex } from "../world-format.ts";

/** `/app/?id=` with this opens an official room that the plaza doesn't list. */
export const UNPUBLISHED_ROOM_ID = "0".repeat(32);

/** The first room once more. Its notes stay on the device, and it is liked through its box. */
export const unpublishedRow = ({ rows }: WorldIndex): PlazaWireRow => ({
  ...rows[0]!,
  public_share_id: UNPUBLISHED_ROOM_ID,
  gift_box_id: "box-unpublished",
});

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
  const unpublished = { external_id: "original:unpublished", share_id: UNPUBLISHED_ROOM_ID };
  if (scenes[0]) scenes.push({ ...scenes[0], ...unpublished });
  return Response.json({ schema_version: 1, count: scenes.length, scenes });
}

/** Lays a library photograph where the page lays its own, in which the launch film ends. */
const AS_BUNDLED = {
  focus_y: 0.825,
  transform: { scale: 1.3653, rotation: 0, offset_x: -0.164, offset_y: 0.0576 },
};

/**
 * The content library's start-up photographs: those that ship with the page. The page takes pictures
 * over https only, so that a server without it says honestly that it has none.
 */
export function startupArt(origin: string): Response {
  if (!origin.startsWith("https:")) return new Response(null, { status: 404 });
  const items = [
    { id: "bedroom-day", theme: "day", file: "home-day-bed-landing-v5.webp" },
    { id: "bedroom-night", theme: "night", file: "home-night-rest-soft-v4.webp" },
  ].map(({ file, ...item }, order) => ({
    ...item,
    ...AS_BUNDLED,
    image_url: `${origin}/mobile-assets/auth/${file}`,
    order,
  }));
  return Response.json({
    schema_version: 1,
    product: "tolvane",
    revision: "sample-1",
    selection: "first",
    items,
  });
}

export const packageReleases = (releases: readonly object[]) =>
  Response.json({ schemaVersion: 1, releases });
