/** Strict readers of what the dice and the list of people nearby answer. */
import type { PublicLocation, RoomCommunity, RoomEntry } from "../../feed/plaza-rooms.ts";
import { workPlaceFields } from "../../feed/work-place.ts";
import {
  closedRecord,
  demand,
  demandOrGoOn,
  distance,
  distanceBucket,
  gender,
  imageUrl,
  oneOf,
  optionalText,
  PLACE_KEYS,
  payloadOf,
  placeNames,
  portraitUrl,
  requiredText,
  revision,
  timestamp,
  userId,
  type Wire,
  writtenText,
} from "./wire-fields.ts";

export const LOCATION_DISCOVERY_SCHEMA_VERSION = 1;

export type DiscoveryLocation = NonNullable<ReturnType<typeof readLocation>>;
export type NearbyPerson = ReturnType<typeof readPerson>;

/** A drawn room. It knows nothing of tags, curation or counts. */
export interface DiceRoom extends RoomEntry {
  community: RoomCommunity;
  discovery: {
    authorLocation: DiscoveryLocation | null;
    spaceLocation: DiscoveryLocation | null;
    distanceBucket: string | null;
    distanceMeters: number | null;
    locationSource: string;
    revision: number;
  };
}

export interface DiceDraw {
  drawId: string;
  locationMode: "current" | "city_fallback" | "all";
  /** Milliseconds since the epoch. */
  issuedAt: number;
  expiresAt: number;
  item: DiceRoom | null;
}

export interface NearbyResult {
  locationMode: "current" | "city_fallback";
  city: string | null;
  items: NearbyPerson[];
}

const MAX_DRAW_LIFE_MS = 300_000;
const MAX_CLOCK_LEAD_MS = 60_000;
const MAX_PEOPLE = 50;

const keys = (list: string) => list.split(" ");
const DISTANCE_KEYS = keys("distance_bucket distance_m revision");
const LOCATION_KEYS = keys("id country_code community is_sample source");
const SPACE_KEYS = keys(
  "publication_id public_share_id title cover_url public_share_url author author_location space_location location_source",
);
const PERSON_KEYS = keys("user_id nickname avatar_url gender relationship city country district");
const RELATIONSHIP_FLAGS = keys("following followed_by mutual blocked can_follow");
const SOURCES = keys("live_user assigned_seed publication_snapshot city_fallback unavailable");

function readPayload(answer: unknown, members: string): Wire {
  const wire = closedRecord(payloadOf(answer), ["schema_version", ...keys(members)]);
  demand(wire.schema_version === LOCATION_DISCOVERY_SCHEMA_VERSION, "附近发现协议版本不支持");
  return wire;
}

function readLocation(value: unknown) {
  if (value == null) return null;
  const wire = closedRecord(value, [...LOCATION_KEYS, ...PLACE_KEYS, ...DISTANCE_KEYS]);
  optionalText(wire.id, 80);
  const { country_code: code, is_sample: isSample } = wire;
  const location = {
    ...(code != null && { country_code: requiredText(code, 2, /^[A-Z]{2}$/) }),
    ...(isSample != null && { is_sample: oneOf(isSample, [true, false]) }),
    ...("community" in wire && { community: writtenText(wire.community, 100) }),
    ...placeNames(wire),
    distanceBucket: distanceBucket(wire.distance_bucket),
    distance_m: distance(wire.distance_m),
    source: wire.source == null ? null : requiredText(wire.source, 40),
    ...("revision" in wire && { revision: revision(wire.revision) }),
  };
  const { city, community, district, country } = location;
  if (!city && !country && !location.distanceBucket && !location.source) return null;
  const label = [city, community ?? district, country].filter(Boolean).join("，") || null;
  return { ...location, label };
}

function readAuthor(value: unknown) {
  const wire = closedRecord(value, keys("user_id nickname avatar_url gender source"));
  const source = requiredText(wire.source ?? "user", 40);
  return {
    source,
    userId: source === "seed" && wire.user_id == null ? null : userId(wire.user_id),
    gender: gender(wire.gender),
    nickname: writtenText(wire.nickname, 200) ?? "用户",
    avatarUrl: portraitUrl(wire.avatar_url),
  };
}

function readShareUrl(value: unknown, shareId: string): string | null {
  if (value == null) return null;
  const url = imageUrl(value);
  demand(url);
  const query = new URL(url).searchParams;
  demand(query.get("id") === shareId && query.get("source") === "ruskel_tool");
  return url;
}

function readDiscovery(wire: Wire): DiceRoom["discovery"] {
  const spaceLocation = readLocation(wire.space_location);
  const source = oneOf(requiredText(wire.location_source ?? "unavailable", 40), SOURCES);
  return {
    authorLocation: readLocation(wire.author_location),
    spaceLocation,
    distanceBucket: spaceLocation && distanceBucket(wire.distance_bucket),
    distanceMeters: spaceLocation && distance(wire.distance_m),
    locationSource: spaceLocation ? source : "unavailable",
    revision: revision(wire.revision),
  };
}

/** Always the space's place, never that of its author. */
function roomLocation(discovery: DiceRoom["discovery"]): PublicLocation | null {
  const { spaceLocation } = discovery;
  if (!spaceLocation) return null;
  return {
    ...spaceLocation,
    ...workPlaceFields(spaceLocation),
    source: discovery.locationSource,
    distance_bucket: discovery.distanceBucket,
    distance_m: discovery.distanceMeters,
  };
}

export function readDiceSpace(value: unknown): DiceRoom {
  const wire = closedRecord(value, [...SPACE_KEYS, ...DISTANCE_KEYS]);
  const publicationId = requiredText(wire.publication_id, 36, /^[0-9a-f-]{36}$/);
  const id = requiredText(wire.public_share_id, 32, /^[0-9a-f]{32}$/);
  const author = readAuthor(wire.author);
  const discovery = readDiscovery(wire);
  const title = writtenText(wire.title, 200);
  demandOrGoOn(title);
  return {
    id,
    publicationId,
    ownerUserId: author.userId ?? undefined,
    title,
    thumbnailUrl: imageUrl(wire.cover_url),
    publicShareUrl: readShareUrl(wire.public_share_url, id),
    profile: { nickname: author.nickname, avatarUrl: author.avatarUrl },
    featured: false,
    favoriteCount: 0,
    commentCount: 0,
    realFavoriteCount: null,
    realCommentCount: null,
    publishedAt: null,
    isFavorited: false,
    inspirationId: null,
    canApply: false,
    community: {
      description: "",
      location: roomLocation(discovery),
      author: { ...author },
      elements: { element_ids: [] },
      music: { day: null, night: null },
      favorites: 0,
      comment_count: 0,
      comments: [],
      owner_story: { text: "", source_label: "", source: "unknown" },
    },
    discovery,
    source: { kind: "plaza", id, publicationId },
  };
}

export function readDiceResponse(answer: unknown, { now = Date.now() } = {}): DiceDraw {
  const wire = readPayload(answer, "draw_id location_mode issued_at expires_at item");
  const drawId = requiredText(wire.draw_id, 64, /^[\w-]{8,}$/);
  const locationMode = oneOf(wire.location_mode, ["current", "city_fallback", "all"]);
  const issuedAt = timestamp(wire.issued_at, "issued");
  const expiresAt = timestamp(wire.expires_at, "expiry");
  const life = expiresAt - issuedAt;
  demand(life > 0 && life <= MAX_DRAW_LIFE_MS, "附近发现结果已过期");
  demandOrGoOn(now < expiresAt, "附近发现结果已过期");
  demandOrGoOn(issuedAt - now <= MAX_CLOCK_LEAD_MS, "附近发现结果时间异常");
  const item = wire.item == null ? null : readDiceSpace(wire.item);
  return { drawId, locationMode, issuedAt, expiresAt, item };
}

function readRelationship(value: unknown) {
  if (value == null) return null;
  const wire = closedRecord(value, [...RELATIONSHIP_FLAGS, "version"]);
  demand(RELATIONSHIP_FLAGS.every((flag) => typeof wire[flag] === "boolean"));
  return {
    ...wire,
    following: wire.following === true,
    followedBy: wire.followed_by === true,
    canFollow: wire.can_follow === true,
    version: revision(wire.version),
  };
}

function readPerson(value: unknown) {
  const wire = closedRecord(value, [...PERSON_KEYS, ...DISTANCE_KEYS]);
  return {
    userId: userId(wire.user_id),
    nickname: writtenText(wire.nickname, 200),
    avatarUrl: portraitUrl(wire.avatar_url),
    gender: gender(wire.gender),
    ...placeNames(wire),
    distanceBucket: distanceBucket(wire.distance_bucket),
    distanceMeters: distance(wire.distance_m),
    revision: revision(wire.revision),
    relationship: readRelationship(wire.relationship),
  };
}

export function readNearbyResponse(answer: unknown): NearbyResult {
  const wire = readPayload(answer, "location_mode city items");
  const locationMode = oneOf(wire.location_mode, ["current", "city_fallback"]);
  demand(Array.isArray(wire.items) && wire.items.length <= MAX_PEOPLE);
  const items = wire.items.map(readPerson);
  demand(new Set(items.map((person) => person.userId)).size === items.length, "附近发现重复用户");
  return { locationMode, city: writtenText(wire.city, 200), items };
}
