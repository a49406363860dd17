/** The catalogue of sample community data that ships beside the page. */
import { deploymentOrigins } from "../../../distribution/deployment-origins.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { beside } from "../../feed/catalog-client.ts";
import { isCount } from "../../feed/plaza-rooms.ts";
import { type ResourceReadOptions, readResource } from "../../reads/share-client.ts";
import { httpsUrl, isSceneId } from "../../reads/share-locator.ts";
import { characterCount, isVisibleText } from "../outside-text.ts";

type Fields = Record<string, unknown>;
type Period = "day" | "night";

export type CommunityTrack = Fields & { url: string; period: Period; playback_periods?: Period[] };

export type CommunityScene = Fields & {
  description: string;
  favorites: number;
  comments: Fields[];
  location: Fields;
  music: Record<Period, CommunityTrack>;
};

const TRACK_ORIGINS = [deploymentOrigins.cnModelStore, deploymentOrigins.globalModelStore];

const isPeriod = (value: unknown) => value === "day" || value === "night";
const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});
const recordsOf = (list: unknown) => (Array.isArray(list) ? list.map(fieldsOf) : []);

function readTracks(list: unknown): Map<unknown, CommunityTrack> {
  const tracks = new Map<unknown, CommunityTrack>();
  for (const track of recordsOf(list)) {
    const { origin, username, password } = new URL(String(track.url));
    const isTrusted = TRACK_ORIGINS.includes(origin) && !username && !password;
    if (!isTrusted || !isPeriod(track.period) || tracks.has(track.id))
      throw new Error("音乐资料异常");
    const { playback_periods: periods = [] } = track;
    if (
      !Array.isArray(periods) ||
      !periods.every(isPeriod) ||
      new Set(periods).size < periods.length
    )
      throw new Error("音乐使用时段异常");
    tracks.set(track.id, track as CommunityTrack);
  }
  return tracks;
}

const isSampleComment = ({ text, nickname, source }: Fields) =>
  typeof text === "string" &&
  text.length <= 300 &&
  typeof nickname === "string" &&
  source === "generated_seed";

const isOwnerStory = ({ text, source }: Fields) =>
  isVisibleText(text, 800) && (source === "generated_seed" || source === "provided_author");

function readScene(
  row: Fields,
  location: Fields | undefined,
  tracks: Map<unknown, CommunityTrack>,
): CommunityScene {
  const { description, favorites, comments, owner_story: story } = row;
  const isShort = typeof description === "string" && characterCount(description) <= 15;
  if (!isShort || !location || !isCount(favorites)) throw new Error("社区场景资料异常");
  if (!Array.isArray(comments) || !recordsOf(comments).every(isSampleComment))
    throw new Error("社区评论格式异常");
  if (story != null && !isOwnerStory(fieldsOf(story))) throw new Error("房主自述格式异常");
  const trackFor = (period: Period) => {
    const track = tracks.get(fieldsOf(row.music)[period]);
    if (track && (track.playback_periods ?? [track.period]).includes(period)) return track;
    throw new Error("场景音乐配对异常");
  };
  const music = { day: trackFor("day"), night: trackFor("night") };
  return { ...row, description, favorites, comments, location, music };
}

/** By scene id; throws at the first broken rule. */
export function normalizeCommunity(body: unknown): Map<string, CommunityScene> {
  const { schema_version, count, scenes, locations, tracks: trackList } = fieldsOf(body);
  if (schema_version !== 1 || !Array.isArray(scenes) || count !== scenes.length)
    throw new Error("社区资料格式异常");
  const tracks = readTracks(trackList);
  const places = new Map(recordsOf(locations).map((place) => [place.id, place]));
  const community = new Map<string, CommunityScene>();
  for (const row of recordsOf(scenes)) {
    const id = row.scene_id;
    if (!isSceneId(id) || community.has(id)) throw new Error("社区场景资料异常");
    community.set(id, readScene(row, places.get(row.location_id), tracks));
  }
  return community;
}

export async function loadCommunity(options?: ResourceReadOptions) {
  return normalizeCommunity(await readResource(beside("community-catalog.json"), options));
}

/** Lends the profiles' pictures to sample comments, whose names stay fictional. */
export function createCommentAvatars(
  profiles: readonly { avatarUrl?: string | null }[],
  nicknames: readonly string[] = [],
) {
  const pool = [...new Set(profiles.flatMap(({ avatarUrl }) => httpsUrl(avatarUrl) ?? []))]
    .filter((url) => !url.endsWith("/avatar/avatar.jpg"))
    .sort();
  const names = [...new Set(nicknames)].sort();
  const lent = new Map(names.map((name, index) => [name, pool[index % pool.length]]));
  return (row: { source?: string; nickname?: string; avatar_url?: unknown }): string | undefined =>
    httpsUrl(row.avatar_url) ??
    (row.source === "generated_seed" ? lent.get(row.nickname ?? "") : undefined);
}
