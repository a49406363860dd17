import { checkAborted } from "../reads/share-client.ts";
import { ShareReadError } from "../reads/share-locator.ts";
import type { OpeningCatalogResult } from "./plaza-catalog.ts";
import type { RoomEntry } from "./plaza-rooms.ts";

export type SharedRoomFeed = {
  /** The public rooms, with the shown room's own record in its place. */
  rooms: RoomEntry[];
  index: number;
  /** The public record of the shown room. */
  metadata: RoomEntry;
  readOn: OpeningCatalogResult["readOn"];
};

type Options = { signal?: AbortSignal | null };

/**
 * Finds a room that was opened by a link among the public ones, so that the visitor can swipe on
 * from it. Null for rooms that are not listed: a link never makes a room public.
 */
export async function sharedRoomFeed(
  room: RoomEntry,
  {
    readCatalog,
    findRoom,
    signal,
  }: Options & {
    readCatalog: (options: Options) => Promise<Pick<OpeningCatalogResult, "rooms" | "readOn">>;
    /** Asked for a room that isn't among those that were read, when there are more. */
    findRoom: (id: string, options: Options) => Promise<RoomEntry | null>;
  },
): Promise<SharedRoomFeed | null> {
  const { id, publicationId, source } = room;
  if (!publicationId && source.kind !== "ruskel_tool" && source.kind !== "catalog") return null;
  checkAborted(signal);
  const { rooms: listed, readOn } = await readCatalog({ signal });
  checkAborted(signal);
  let index = listed.findIndex((one) => one.id === id);
  let metadata: RoomEntry | null | undefined = listed[index];
  if (!metadata && readOn) {
    metadata = await findRoom(id, { signal }).catch(nullIfGone);
    checkAborted(signal);
    index = listed.length;
  }
  if (!metadata || (publicationId && metadata.publicationId !== publicationId)) return null;
  const rooms = [...listed];
  rooms[index] = room;
  return { rooms, index, metadata, readOn };
}

function nullIfGone(error: unknown): null {
  if (error instanceof ShareReadError && error.status === 404) return null;
  throw error;
}
