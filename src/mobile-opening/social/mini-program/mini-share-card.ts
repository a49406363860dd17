/** The mini-program's share menu is handed only the page's address, so the card lives in it. */
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { httpsUrl, isSceneId, type ShareEntry } from "../../reads/share-locator.ts";
import { isShortToken } from "../outside-text.ts";
import { type PageAddress, writeFragment } from "../page-address.ts";

/** Names a room to everybody; empty for a room that cannot be shared. */
export interface MiniShareLocator {
  id?: string;
  source?: string;
  p?: string;
}

/** UTF-16 units. */
export const MAX_CARD_TITLE = 100;
/** The fragment key of the marker, by whose ticket the host pairs a picture with a shared room. */
export const COVER_KEY = "marquil-cover";

export function miniShareLocator(
  room: RoomEntry | undefined,
  entry: ShareEntry | null | undefined,
): MiniShareLocator {
  if (room?.publicationId && isSceneId(room.id)) return { id: room.id, source: "ruskel_tool" };
  if (!entry) return room?.source.kind === "catalog" && isSceneId(room.id) ? { id: room.id } : {};
  const { kind, id } = entry;
  if (kind === "short") return isShortToken(id) ? { p: id } : {};
  if (!isSceneId(id)) return {};
  return kind === "algorithm" ? { id } : { id, source: kind };
}

function shareCard(room: RoomEntry, scene: MiniShareLocator) {
  const image = httpsUrl(room.shareImageUrl || room.thumbnailUrl);
  // A query could be a signature.
  const imageUrl = image && !/[?#]/.test(image) ? image : undefined;
  return { scene, title: room.title.slice(0, MAX_CARD_TITLE), imageUrl };
}

/** Gives the locator, or null when the address can't be replaced. The canonical address stays bare. */
export function syncMiniShareCard(
  room: RoomEntry | undefined,
  entry: ShareEntry | null | undefined,
  {
    page = location,
    history = window.history,
    canonicalWeb = document.documentElement.hasAttribute("data-tolvane-canonical-web"),
  }: Partial<PageAddress> & { canonicalWeb?: boolean } = {},
): MiniShareLocator | null {
  const locator = miniShareLocator(room, entry);
  const hasCard = !canonicalWeb && room && (locator.id || locator.p);
  const pairs = {
    "marquil-share": canonicalWeb ? undefined : locator,
    "marquil-card": hasCard ? shareCard(room, locator) : undefined,
  };
  return writeFragment({ page, history }, pairs) ? locator : null;
}
