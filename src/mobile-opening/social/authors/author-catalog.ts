/** Who made the rooms of the page's own catalogue. Only ids tie a room to an author, never names. */
import { throwIfAborted } from "../../../lib/abort.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { beside, loadCatalog } from "../../feed/catalog-client.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { readResource } from "../../reads/share-client.ts";
import { httpsUrl, isSceneId } from "../../reads/share-locator.ts";
import { isVisibleText } from "../outside-text.ts";

/**
 * `rooms` holds just the scenes that the catalogue has, so an author may end up with an empty
 * list.
 */
export interface CatalogAuthor {
  readonly id: string;
  readonly nickname: string;
  readonly avatarUrl: string | null;
  readonly rooms: readonly RoomEntry[];
}

/**
 * The prefix is followed by exactly 32 hexadecimal digits in lower case; a capital letter fails.
 */
const isAuthorId = (id: unknown): id is string =>
  typeof id === "string" && /^author_[0-9a-f]{32}$/.test(id);

/** Throws at the first broken rule. */
export function normalizeAuthorCatalog(body: unknown, catalog: readonly RoomEntry[]) {
  if (!isRecord(body) || body.schema_version !== 1 || !Array.isArray(body.authors))
    throw new Error("作者作品资料格式异常");
  const available = catalog.filter(({ id, source }) => isSceneId(id) && source.kind === "catalog");
  const rooms = new Map(available.map((room) => [room.id, room]));
  const authors = new Map<string, CatalogAuthor>();
  const byScene = new Map<string, CatalogAuthor>();
  // Shared by all rows: a scene listed twice throws, whether by one author or by two.
  const claimed = new Set<string>();

  // A valid scene that isn't in `rooms` is still claimed, but answers [], which `flatMap` flattens
  // to nothing. The author then simply lacks that room.
  function claim(sceneId: unknown): RoomEntry | [] {
    if (!isSceneId(sceneId) || claimed.has(sceneId)) throw new Error("作品作者关联存在冲突");
    claimed.add(sceneId);
    return rooms.get(sceneId) ?? [];
  }

  for (const row of body.authors) {
    // A row that isn't a record becomes {}, so it fails the id check below with the same error as
    // other bad rows.
    const { id, nickname, avatar_url, scene_ids }: Record<string, unknown> = isRecord(row)
      ? row
      : {};
    if (
      !isAuthorId(id) ||
      authors.has(id) ||
      !isVisibleText(nickname, 200) ||
      !Array.isArray(scene_ids)
    )
      throw new Error("作者作品身份不完整");
    const own = Object.freeze(scene_ids.flatMap(claim));
    const author = Object.freeze({ id, nickname, avatarUrl: httpsUrl(avatar_url), rooms: own });
    authors.set(id, author);
    for (const room of own) byScene.set(room.id, author);
  }
  return { authors, byScene, rooms };
}

export async function loadAuthorDirectory(signal?: AbortSignal) {
  // Both files are requested at once, and a failure of either one rejects the whole look-up.
  const [body, rooms] = await Promise.all([
    readResource(beside("author-catalog.json"), { signal, business: true }),
    loadCatalog(beside("scene-catalog.json"), { signal }),
  ]);
  // Catches an abort that came while the last answer was settling, before any directory is built.
  throwIfAborted(signal);
  return normalizeAuthorCatalog(body, rooms);
}
