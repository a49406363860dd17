/** The host's own photos, as the accepted publication of the shown room lists them. */
import { isRecord } from "../../../../lib/strict-records.ts";
import { displayError } from "../../../../localization/display-errors.ts";
import { httpUrl } from "../../../reads/share-locator.ts";
import type { AlbumPhoto } from "./player-album.ts";

export interface AlbumContext {
  roomId?: string;
  result?: { manifest_url?: string; scene_info?: unknown } | null;
  /** Present but empty while the loaded room has no settled identity. */
  publicAlbumScope?: string;
  loadGeneration?: unknown;
  roomRevision?: unknown;
  room?: { id?: string; hostId?: unknown; host?: unknown } | null;
}

const notOpen = (code: string) => Object.assign(displayError("照片暂未开放"), { code });

/** Of the scene, and then of each of its rooms. */
function decorations({ result }: AlbumContext): Record<string, unknown>[] {
  const scene = result?.scene_info;
  const rooms: unknown[] = isRecord(scene) && Array.isArray(scene.rooms) ? scene.rooms : [];
  return [scene, ...rooms].map((one) =>
    isRecord(one) && isRecord(one.decoration_info) ? one.decoration_info : {},
  );
}

function readPhoto({ scene_uuid: id, uuid, url }: Record<string, unknown>): AlbumPhoto {
  if (typeof id !== "string" || uuid !== id || !Array.isArray(url) || url.length !== 1) {
    throw displayError("房主照片身份无效");
  }
  const src = httpUrl(url[0]);
  if (!src?.startsWith("https:")) throw displayError("房主照片地址无效");
  return { id, src, title: "房主照片" };
}

export function publishedPlayerPhotos(context: AlbumContext): AlbumPhoto[] {
  if ("publicAlbumScope" in context && !context.publicAlbumScope)
    throw notOpen("identity-unavailable");
  if (!context.result || !context.roomId) throw displayError("请先打开房间");
  const lists = decorations(context).filter((decoration) => "picture_info" in decoration);
  if (lists.length === 0) throw notOpen("contract-unavailable");
  const photos = new Map<string, AlbumPhoto>();
  for (const { picture_info } of lists) {
    const rows = picture_info ?? [];
    if (!Array.isArray(rows)) throw displayError("房主照片数据无效");
    for (const photo of rows
      .filter((row) => row?.source_kind === "personal_photo")
      .map(readPhoto)) {
      if (!photos.has(photo.id)) photos.set(photo.id, photo);
    }
  }
  return [...photos.values()];
}

export async function readPublishedPlayerAlbum(
  context: AlbumContext,
  { signal }: { signal?: AbortSignal } = {},
) {
  signal?.throwIfAborted();
  const items = publishedPlayerPhotos(context);
  return { items, provenance: "accepted-publication-personal-photo", roomId: context.roomId };
}

/** Changes whenever the album's photos or its publication may have. */
export function playerAlbumScope(context: AlbumContext = {}): string | undefined {
  if ("publicAlbumScope" in context) return context.publicAlbumScope;
  const { roomId, result, loadGeneration, roomRevision, room } = context;
  const photos = decorations(context).map(({ picture_info }) => picture_info);
  return JSON.stringify([
    roomId,
    result?.manifest_url,
    loadGeneration,
    roomRevision,
    room?.hostId,
    room?.host,
    photos,
  ]);
}
