import { expect, test } from "vitest";
import { officialRooms } from "./official-rooms.ts";
import { officialCatalogTitle, refreshOpeningOfflineRoomLocale } from "./official-titles.ts";
import { openingOfflineRooms } from "./opening/opening-offline-rooms.ts";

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
