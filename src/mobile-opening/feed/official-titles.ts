import { canonicalLocale } from "../../localization/locales.ts";
import { resolvedShellLocale } from "../../localization/shell-display-locale.ts";
import { type OfficialRoom, officialRooms } from "./official-rooms.ts";
import { ownerStoryData } from "./owner-story-data.ts";
import type { OwnerStory, RoomEntry } from "./plaza-rooms.ts";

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

const officialStories = new Map(
  ownerStoryData.stories.map((indices) => {
    const paragraphs = indices.map((index) => ownerStoryData.paragraphs[index]!);
    return [paragraphs.map(({ source }) => source).join("\n"), paragraphs] as const;
  }),
);

/** The text of an owner's story; official example stories come in the display language. */
export function officialOwnerStoryText(
  story: Partial<OwnerStory> | null | undefined,
  locale: string = resolvedShellLocale(),
): string {
  const text = typeof story?.text === "string" ? story.text : "";
  const paragraphs = story?.source === "generated_seed" ? officialStories.get(text) : undefined;
  const language = canonicalLocale(locale) ?? "en-US";
  if (!paragraphs || language === "zh-CN") return text;
  return paragraphs
    .map(({ source, translations }) => translations[language] ?? translations["en-US"] ?? source)
    .join("\n");
}
