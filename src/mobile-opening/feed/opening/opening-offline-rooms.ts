import type { CatalogRoom } from "../catalog-client.ts";
import { officialRooms } from "../official-rooms.ts";
import { officialCatalogTitle } from "../official-titles.ts";

export const openingOfflineRoomCount = officialRooms.length;

/**
 * The official rooms as a preview of the catalogue until the live one arrives: titles and the covers
 * that ship with the page. They have no files behind them and are never loaded. Every call returns
 * new records, since the home completes its rooms in place.
 */
export function openingOfflineRooms(locale?: string): CatalogRoom[] {
  return officialRooms.map(({ id, sourceKey, source, elements }) => ({
    id,
    externalId: sourceKey,
    title: officialCatalogTitle(id, sourceKey, source, locale),
    category: "original",
    profile: null,
    visualAcceptance: undefined,
    community: {
      description: "",
      location: null,
      elements: { element_ids: [...elements], primary_element: elements[0] },
      music: { day: null, night: null },
      comments: [],
      owner_story: { text: "", source: "unknown" },
    },
    source: { kind: "catalog", id, resultsUrl: "", states: [] },
    offlinePreview: true,
  }));
}
