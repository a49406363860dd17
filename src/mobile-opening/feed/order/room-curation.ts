import { setUiAttribute, setUiText } from "../../../localization/ui-text.ts";
import { isCount, type RoomEntry } from "../plaza-rooms.ts";
import { type CuratedScene, curatedScenes } from "./editorial-tables.ts";

export type CurationRecord = Readonly<
  Pick<CuratedScene, "priority" | "reason" | "preview_favorites">
>;

/** Rooms of the app's own catalogue may be asked for by their share id alone. */
type CuratedRoom = Partial<RoomEntry> & { share_id?: string };

/** Why and how strongly the editors recommend a room; nothing for all others. */
export function roomCuration(room: CuratedRoom | null | undefined): CurationRecord | undefined {
  if (!room) return undefined;
  if (room.publicationId) {
    if (!room.featured) return undefined;
    return {
      priority: Math.max(1, 101 - (room.featuredRank ?? 0)),
      reason: "广场精选",
      preview_favorites: room.favoriteCount ?? 0,
    };
  }
  const key = String(room.id ?? room.share_id);
  return curatedScenes.find((scene) => scene.scene_id === key);
}

export function recommendationPriority(room: CuratedRoom): number {
  return roomCuration(room)?.priority ?? 0;
}

/**
 * The order without any viewer: published rooms keep the backend's, others are sorted by priority.
 */
export function rankRecommendedRooms<Room extends RoomEntry>(rooms: readonly Room[]): Room[] {
  if (rooms.every((room) => room.publicationId)) return [...rooms];
  return [...rooms].sort((a, b) => recommendationPriority(b) - recommendationPriority(a));
}

/** The favourite count to show until the account's own state has been read. */
export function previewFavoriteCount(room: RoomEntry): number | undefined {
  if (room.publicationId)
    return Number.isSafeInteger(room.favoriteCount) ? room.favoriteCount : undefined;
  const favorites = room.community?.favorites;
  const base = isCount(favorites) ? favorites : undefined;
  const curation = roomCuration(room);
  return curation ? Math.max(base ?? 0, curation.preview_favorites) : base;
}

/** The "精选" mark of a curated room. */
export function createCurationBadge(
  room: RoomEntry,
  className = "room-curated-badge",
): HTMLElement | undefined {
  const curation = roomCuration(room);
  if (!curation) return undefined;
  const badge = document.createElement("span");
  badge.className = className;
  setUiText(badge, "精选");
  setUiAttribute(badge, "title", curation.reason);
  setUiAttribute(badge, "aria-label", "精选推荐");
  return badge;
}
