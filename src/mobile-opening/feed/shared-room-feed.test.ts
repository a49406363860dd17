import { expect, test, vi } from "vitest";
import { ShareReadError } from "../reads/share-locator.ts";
import { plazaRow } from "../reads/testing/backend.ts";
import { normalizePlazaRoom, type RoomEntry, shareLinkRoom } from "./plaza-rooms.ts";
import { sharedRoomFeed } from "./shared-room-feed.ts";

const catalog = [0, 1, 2].map((index) => normalizePlazaRoom(plazaRow(index)));
const { id } = catalog[1]!;

test("a listed room takes its own place among the public rooms", async () => {
  const room = shareLinkRoom({ kind: "ruskel_tool", id });
  const readCatalog = async () => ({ rooms: catalog as RoomEntry[] });
  const findRoom = vi.fn();
  const feed = await sharedRoomFeed(room, { readCatalog, findRoom });
  expect(feed).toMatchObject({ index: 1, metadata: catalog[1] });
  expect(feed?.rooms).toEqual([catalog[0], room, catalog[2]]);
  expect(feed?.rooms[1]).toBe(room);
  const other = { ...room, publicationId: catalog[0]!.publicationId };
  await expect(sharedRoomFeed(other, { readCatalog, findRoom })).resolves.toBeNull();
  expect(findRoom).not.toHaveBeenCalled();
});

test("a room further down a long list joins the feed when its public record is found", async () => {
  const room = shareLinkRoom({ kind: "ruskel_tool", id });
  const readCatalog = async () => ({ rooms: [catalog[0]!], readOn: vi.fn() });
  const found = { readCatalog, findRoom: async () => catalog[1]! };
  const feed = await sharedRoomFeed(room, found);
  expect(feed).toMatchObject({ rooms: [catalog[0], room], index: 1, metadata: catalog[1] });
  for (const findRoom of [
    async () => null,
    () => Promise.reject(new ShareReadError("withdrawn", 404)),
  ])
    await expect(sharedRoomFeed(room, { readCatalog, findRoom })).resolves.toBeNull();
});

test("links of other kinds and aborted callers read nothing", async () => {
  const readCatalog = vi.fn();
  const findRoom = vi.fn();
  const link = shareLinkRoom({ kind: "algorithm", id });
  await expect(sharedRoomFeed(link, { readCatalog, findRoom })).resolves.toBeNull();
  const room = shareLinkRoom({ kind: "ruskel_tool", id });
  const signal = AbortSignal.abort();
  await expect(sharedRoomFeed(room, { readCatalog, findRoom, signal })).rejects.toThrow();
  expect(readCatalog).not.toHaveBeenCalled();
});
