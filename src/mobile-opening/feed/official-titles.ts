import { resolvedShellLocale } from "../../localization/shell-display-locale.ts";
import { type OfficialRoom, officialRooms } from "./official-rooms.ts";
import type { RoomEntry } from "./plaza-rooms.ts";

export type OfficialTitleEntry = Pick<OfficialRoom, "sourceKey" | "source" | "text"> & {
  /** The Chinese title as later exports write it. */
  normalizedSource: string;
};

/** Reviewed English titles by share id. */
export const officialCatalogEnglish: ReadonlyMap<string, OfficialTitleEntry> = new Map(
  officialRooms.map(({ id, sourceKey, source, text }) => [
    id,
    { sourceKey, source, normalizedSource: source.normalize("NFKC"), text },
  ]),
);

const isEnglish = (locale: string) => /^en(-|$)/i.test(locale);

/** The title to show for a catalogue room. Only the exact official title is ever translated. */
export function officialCatalogTitle(
  id: string,
  sourceKey: string,
  value: string,
  locale: string = resolvedShellLocale(),
): string {
  const entry = isEnglish(locale) ? officialCatalogEnglish.get(id) : undefined;
  const official =
    entry?.sourceKey === sourceKey && [entry.source, entry.normalizedSource].includes(value);
  return official ? entry.text : value;
}

/** Re-titles a room of the offline preview after a change of language; true when the title changed. */
export function refreshOpeningOfflineRoomLocale(
  room: RoomEntry,
  locale: string = resolvedShellLocale(),
): boolean {
  if (!room.offlinePreview || room.source.kind !== "catalog") return false;
  const entry = officialCatalogEnglish.get(room.id);
  if (!entry || entry.sourceKey !== room.externalId) return false;
  if (room.title !== entry.source && room.title !== entry.text) return false;
  const title = isEnglish(locale) ? entry.text : entry.source;
  if (title === room.title) return false;
  room.title = title;
  return true;
}
