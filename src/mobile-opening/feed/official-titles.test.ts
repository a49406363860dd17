import { expect, test } from "vitest";
import { supportedLocales } from "../../localization/locales.ts";
import { officialRooms } from "./official-rooms.ts";
import {
  officialCatalogTitle,
  officialOwnerStoryText,
  refreshOpeningOfflineRoomLocale,
} from "./official-titles.ts";
import { openingOfflineRooms } from "./opening/opening-offline-rooms.ts";
import { ownerStoryData } from "./owner-story-data.ts";

const { id, sourceKey, source, text } = officialRooms[0]!;

test("only the exact official title is translated, and only into English", () => {
  expect(officialCatalogTitle(id, sourceKey, source, "en-GB")).toBe(text);
  expect(officialCatalogTitle(id, sourceKey, source, "ja-JP")).toBe(source);
  expect(officialCatalogTitle(id, "original:0", source, "en-US")).toBe(source);
  expect(officialCatalogTitle(id, sourceKey, "我的客厅", "en-US")).toBe("我的客厅");
});

test("a preview room follows the display language", () => {
  const room = openingOfflineRooms("en-US")[0]!;
  expect(room.title).toBe(text);
  expect(refreshOpeningOfflineRoomLocale(room, "de-DE")).toBe(true);
  expect(room.title).toBe(source);
  expect(refreshOpeningOfflineRoomLocale(room, "de-DE")).toBe(false);
  for (const other of [
    { ...room, offlinePreview: false },
    { ...room, source: { kind: "plaza" as const, id } },
    { ...room, title: "我的客厅" },
  ])
    expect(refreshOpeningOfflineRoomLocale(other, "en-US")).toBe(false);
});

test("official example stories come in every display language, all other stories as written", () => {
  const paragraphs = ownerStoryData.stories[0]!.map((index) => ownerStoryData.paragraphs[index]!);
  const story = paragraphs.map((paragraph) => paragraph.source).join("\n");
  const shown = (locale: string, members = {}) =>
    officialOwnerStoryText({ text: story, source: "generated_seed", ...members }, locale);
  expect(shown("fr-FR")).toBe(
    paragraphs.map(({ translations }) => translations["fr-FR"]).join("\n"),
  );
  expect(new Set(supportedLocales.map((locale) => shown(locale))).size).toBe(12);
  expect(shown("xx")).toBe(shown("en-US"));
  expect(shown("fr-FR", { text: `${story} ` })).toBe(`${story} `);
  expect(shown("fr-FR", { source: "authored" })).toBe(story);
  expect(officialOwnerStoryText(undefined, "fr-FR")).toBe("");
});
