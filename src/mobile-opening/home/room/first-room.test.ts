import { beforeEach, expect, test, vi } from "vitest";
import { officialRooms } from "../../feed/official-rooms.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { holdOpeningRead } from "../../reads/opening-read.ts";
import { plazaRow } from "../../reads/testing/backend.ts";

const items = officialRooms.map(({ id }, index) => plazaRow(index, { public_share_id: id }));
const another = { id: "another" } as RoomEntry;
/** Those of a room's files, which never come. */
let reads: AbortSignal[];

/** A new page, which holds the list's answer. */
beforeEach(() => {
  vi.resetModules();
  vi.stubGlobal("location", new URL("https://www.tolvane.example/app/"));
  vi.stubGlobal("window", new EventTarget());
  reads = [];
  vi.stubGlobal("fetch", async (url: string, { signal }: RequestInit) => {
    if (url.endsWith("/list")) return Response.json({ code: 200, data: { items } });
    reads.push(signal!);
    return new Promise(() => {});
  });
  holdOpeningRead(globalThis, { url: "https://api.test/list", method: "POST", headers: {} });
});

test("the first room's files come for as long as the home screen loads no other room", async () => {
  const { fetchFirstRoom, roomAhead, yieldToRoom } = await import("./first-room.ts");
  await fetchFirstRoom();
  await expect.poll(() => reads.length).toBe(1);
  yieldToRoom({ ...another, id: roomAhead()! });
  expect(reads[0]!.aborted).toBe(false);
  yieldToRoom(another);
  expect(reads[0]!.aborted).toBe(true);
});

test("a list that comes after the home screen has chosen sends for no other room", async () => {
  const { fetchFirstRoom, roomAhead, yieldToRoom } = await import("./first-room.ts");
  yieldToRoom(another);
  await fetchFirstRoom();
  expect(roomAhead()).toBeUndefined();
});
