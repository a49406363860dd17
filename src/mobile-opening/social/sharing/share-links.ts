/**
 * Links are made from the deployment's settings and a room's verified ids alone. The configured
 * origins pin the scheme: https in a deployment, http on a developer's machine.
 */
import { config, type DeploymentConfig } from "../../../distribution/deployment-config.ts";
import { deploymentOrigins as origins } from "../../../distribution/deployment-origins.ts";
import { displayError } from "../../../localization/display-errors.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { allowedApiBase, httpUrl, isSceneId, type ShareEntry } from "../../reads/share-locator.ts";
import { createBakedRevisions } from "../../room-files/baked-revisions.ts";
import { hasOnlyKeys, isCleanLink } from "../outside-text.ts";

export type ShareSettings = Pick<
  DeploymentConfig,
  "externalSharesEnabled" | "shareReceiverOrigin" | "shareEnvironment" | "ruskelToolApiBase"
>;
type Entry = ShareEntry | null;

const API_PATH = "/tolvane/api/v1";
/** API bases with the environment that each is bound to. */
const GLOBAL_SHARE_APIS = new Map([
  [`${origins.globalTestApi}/tolvane-dev/api/v1`, "dev"],
  [origins.globalTestApi + API_PATH, "test"],
  [origins.globalRegionalApi + API_PATH, "prod"],
  [origins.globalProductionApi + API_PATH, "prod"],
]);
const CN_APIS = new Map([
  [origins.cnRegionalApi + API_PATH, "prod"],
  [origins.cnProductionApi + API_PATH, "prod"],
  [origins.cnTestApi + API_PATH, "test"],
  [origins.cnDevelopmentApi + API_PATH, "dev"],
  [`${origins.cnPreviewApi}/api/v1`, "test"],
]);
const PUBLICATION_ID = /^[a-f0-9]{8}(?:-[a-f0-9]{4}){3}-[a-f0-9]{12}$/;
const PRODUCT = "tolvane";
const PRODUCT_PATH = "/tolvane/";

const noLink = () => displayError("此空间暂时没有可用的分享链接");

const link = (origin: string, path: string, query: Record<string, string>) =>
  `${origin}${path}?${new URLSearchParams(query)}`;

/** The public link of a room; throws an error for display when it has none. */
export function openingShareUrl(
  documentUrl: string,
  room: RoomEntry,
  entry: Entry = null,
  settings: ShareSettings = config,
): string {
  if (settings.externalSharesEnabled === false)
    throw displayError("Sharing is unavailable in this test environment");
  const isGlobal =
    GLOBAL_SHARE_APIS.has(settings.ruskelToolApiBase) ||
    settings.shareReceiverOrigin === origins.globalShare;
  if (isGlobal) return globalShareUrl(documentUrl, room, entry, settings);
  if (room.publicationId) return scopedPublicShareUrl(room, settings);
  if (!httpUrl(documentUrl)) throw displayError("空间链接无效");
  return cnShareUrl(entry ?? { kind: "algorithm", id: room.id }, settings);
}

/** What names the room in the roaming view; throws an error for display when nothing does. */
export function openingRoamIdentity(
  documentUrl: string,
  room: RoomEntry,
  entry: Entry = null,
  settings: ShareSettings = config,
): { publicShareUrl?: string } {
  if (settings.externalSharesEnabled === false || GLOBAL_SHARE_APIS.has(settings.ruskelToolApiBase))
    return checkedInternalRoamIdentity(room, entry, settings);
  return { publicShareUrl: openingShareUrl(documentUrl, room, entry, settings) };
}

function cnShareUrl({ kind, id }: ShareEntry, { shareEnvironment: env }: ShareSettings): string {
  const host = origins.cnShare;
  if (kind === "short" && /^st_[A-Za-z0-9_-]+$/.test(id)) return link(host, "/", { p: id });
  if (!isSceneId(id)) throw noLink();
  if (kind === "algorithm") return link(host, "/", { id });
  if (kind === "ruskel") return link(host, "/", { source: kind, id });
  if (kind !== "ruskel_tool") throw noLink();
  return link(host, PRODUCT_PATH, { source: kind, id, env, product: PRODUCT });
}

/** The backend's link, when it leads to this very room in this deployment, in its one public form. */
function scopedPublicShareUrl(room: RoomEntry, settings: ShareSettings): string {
  const { id, publicationId, publicShareUrl: stored } = room;
  if (!isCleanLink(stored) || !httpUrl(stored) || !isSceneId(id)) throw noLink();
  const { origin, pathname, hash, searchParams: query } = new URL(stored);
  const required = { id, source: "ruskel_tool", env: settings.shareEnvironment };
  const optional = { product: PRODUCT, publication_id: publicationId };
  const fits =
    origin === settings.shareReceiverOrigin &&
    !hash &&
    (pathname === "/" || pathname === PRODUCT_PATH) &&
    hasOnlyKeys(query, Object.keys({ ...required, ...optional })) &&
    Object.entries(required).every(([key, value]) => query.get(key) === value) &&
    Object.entries(optional).every(([key, value]) => !query.has(key) || query.get(key) === value);
  if (!fits) throw noLink();
  return link(origin, PRODUCT_PATH, { ...required, product: PRODUCT });
}

function globalShareUrl(
  documentUrl: string,
  room: RoomEntry,
  entry: Entry,
  settings: ShareSettings,
): string {
  const isConsistent =
    GLOBAL_SHARE_APIS.get(settings.ruskelToolApiBase) === settings.shareEnvironment &&
    settings.shareReceiverOrigin === origins.globalShare;
  if (!isConsistent) throw noLink();
  checkedInternalRoamIdentity(room, entry, settings);
  const { publicationId, source } = room;
  const hint = entry?.publicationIdHint;
  if (publicationId && (source.kind !== "plaza" || source.publicationId !== publicationId))
    throw noLink();
  if (!httpUrl(documentUrl) || (hint !== undefined && hint !== publicationId)) throw noLink();
  return scopedPublicShareUrl(room, settings);
}

function checkedInternalRoamIdentity(room: RoomEntry, entry: Entry, settings: ShareSettings) {
  const { id, publicationId, source } = room;
  const isPublished =
    source.kind === "plaza" &&
    PUBLICATION_ID.test(publicationId ?? "") &&
    source.publicationId === publicationId;
  const isValid =
    isSceneId(id) &&
    source.id === id &&
    (source.kind === "ruskel_tool" || isPublished) &&
    (!entry || (entry.kind === "ruskel_tool" && entry.id === id)) &&
    isBakedInRegion(source.resultsUrl, settings);
  if (!isValid) throw displayError("当前空间漫游身份无效");
  return {};
}

function isBakedInRegion(resultsUrl: string | undefined, settings: ShareSettings): boolean {
  const base = allowedApiBase(settings.ruskelToolApiBase) ?? "";
  if ((CN_APIS.get(base) ?? GLOBAL_SHARE_APIS.get(base)) !== settings.shareEnvironment)
    return false;
  const revision = createBakedRevisions(settings).bakedIndexRevision(resultsUrl);
  const publishers = CN_APIS.has(base)
    ? [origins.cnModelStore, origins.cnRoomBakeStore]
    : [origins.globalModelStore];
  return revision !== null && publishers.includes(new URL(revision).origin);
}
