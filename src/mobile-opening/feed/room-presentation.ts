import { httpUrl } from "../reads/share-locator.ts";
import { reviewedTitles, reviewedViews } from "./order/editorial-tables.ts";
import type { MusicTrack, RoomCommunity, WireAuthor } from "./plaza-rooms.ts";
import type { SceneRecord } from "./scene-records.ts";

/** Orbit angles in radians. */
export type RoomView = { yaw: number; pitch: number };

export const DEFAULT_ROOM_VIEW: Readonly<RoomView> = Object.freeze({
  yaw: 0.72,
  pitch: Math.atan(0.78),
});

/** The view that a room opens with: the reviewed one of its model, else a copy of `fallback`. */
export function initialRoomView(
  modelUrl: string,
  fallback: Readonly<RoomView> = DEFAULT_ROOM_VIEW,
): RoomView {
  const { yaw, pitch } = reviewedViews.get(modelUrl) ?? fallback;
  return { yaw, pitch };
}

/**
 * Rewrites the trailing variant marker of a generated title, `Loft · result_0` to `Loft · 方案 1`.
 * Titles that people wrote stay as they are.
 */
export function roomDisplayTitle(value: string, generated = false): string {
  if (!generated || typeof value !== "string") return value;
  return value.replace(/\s*·\s*result_(\d+)$/, (_, n: string) => ` · 方案 ${Number(n) + 1}`);
}

/** The title of a published room; only reviewed titles count as generated. */
export function plazaDisplayTitle(title: string, shareId: string): string {
  return roomDisplayTitle(title, reviewedTitles.get(shareId) === title);
}

const limited = (value: unknown, codePoints: number) =>
  typeof value === "string" ? [...value.trim()].slice(0, codePoints).join("") : "";

function track(url: unknown, name: unknown, period: MusicTrack["period"]): MusicTrack | null {
  if (typeof url !== "string" || url !== url.trim() || !httpUrl(url)) return null;
  return {
    id: `publication:${period}:${url}`,
    url,
    name: limited(name, 100) || "背景音乐",
    period,
  };
}

function publicationMusic(data: SceneRecord): RoomCommunity["music"] {
  const { presentation } = data;
  if (!presentation) {
    const single = track(data.bgm_url, data.bgm_name, "all");
    return { day: single, night: single };
  }
  return {
    day: track(presentation.day_bgm_url, presentation.day_bgm_name, "day"),
    night: track(presentation.night_bgm_url, presentation.night_bgm_name, "night"),
  };
}

/**
 * What the author of a shared publication wrote about it, as plain text; nothing until the share is
 * ready. The place is the author's text too: it is never geocoded.
 */
export function publicationCommunity(data: SceneRecord): RoomCommunity | undefined {
  if (data.state !== "ready") return undefined;
  const { presentation } = data;
  return {
    description: limited(data.description, presentation ? 15 : 150),
    location: { source: "not_provided", label: limited(presentation?.location, 100) },
    owner_story: { source: "authored", text: limited(presentation?.introduction, 2000) },
    comments: [],
    music: publicationMusic(data),
  };
}

export const isProfileId = (value: unknown): value is string =>
  typeof value === "string" &&
  /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/.test(value) &&
  !value.startsWith("author_");

/**
 * The public profile of a room's author, as far as the public record proves one; never guessed from
 * a nickname or from who uploaded an editorial publication.
 */
export function publicAuthorProfileId(
  author: WireAuthor | null | undefined,
  publicationOwner: string | null = null,
): string | null {
  if (author?.source !== "user" && author?.source !== "seed") return null;
  const { source, profile_user_id: profile, user_id: user } = author;
  if (profile != null) {
    const agrees = source === "seed" || user == null || user === profile;
    return isProfileId(profile) && agrees ? profile : null;
  }
  if (source === "seed") return null;
  const candidate = user ?? publicationOwner;
  const owned = publicationOwner === null || publicationOwner === candidate;
  return isProfileId(candidate) && owned ? candidate : null;
}
