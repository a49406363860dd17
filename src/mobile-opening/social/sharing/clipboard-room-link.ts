/** Recognises one complete share link. Nothing is picked out of other text, and nothing is mended. */
import { deploymentOrigins } from "../../../distribution/deployment-origins.ts";
import { isSceneId } from "../../reads/share-locator.ts";
import { hasControl, isCleanLink, isShortToken } from "../outside-text.ts";

/** Where this build leads; never taken from a link. */
export interface ClipboardProfile {
  region: "CN" | "GLOBAL";
  environment: "prod" | "test";
}

export interface ClipboardRoomTarget {
  /** `<region>|<environment>|<kind>|<id>` */
  key: string;
  /** The opening page's query, without its `?`. */
  query: string;
  options: { id?: string; p?: string; source?: string; env: string };
}

const MAX_TEXT = 2048;
const STRUCTURAL_KEYS = ["id", "p", "source", "env"];
const SOURCES = ["ruskel", "ruskel_tool"];

function isProfile(value?: { region?: string; environment?: string }): value is ClipboardProfile {
  const { region, environment } = value ?? {};
  return (
    (region === "CN" || region === "GLOBAL") && (environment === "prod" || environment === "test")
  );
}

export function isTargetKey(key: unknown): key is string {
  if (typeof key !== "string") return false;
  const [region, environment, kind = "", id, ...rest] = key.split("|");
  if (rest.length > 0 || !isProfile({ region, environment })) return false;
  if (kind === "short") return isShortToken(id);
  return (kind === "algorithm" || SOURCES.includes(kind)) && isSceneId(id);
}

export function parseClipboardRoomLink(
  text: unknown,
  profile: ClipboardProfile,
): ClipboardRoomTarget | null {
  if (!isProfile(profile) || typeof text !== "string" || text.length > MAX_TEXT) return null;
  const host = profile.region === "CN" ? deploymentOrigins.cnShare : deploymentOrigins.globalShare;
  const [, origin, query = ""] = /^([!-~]*?)\/?\?(.*)$/s.exec(text.trim()) ?? [];
  return origin?.toLowerCase() === host ? readQuery(query, profile, "prod") : null;
}

/** Whether a page with this query shows the target of this valid key. */
export function queryShowsTarget(query: string, key: string): boolean {
  const [region, environment] = key.split("|");
  const profile = { region, environment } as ClipboardProfile;
  return readQuery(query.replace(/^\?/, ""), profile, profile.environment)?.key === key;
}

function readQuery(
  query: string,
  { region, environment }: ClipboardProfile,
  impliedEnvironment: string,
): ClipboardRoomTarget | null {
  const pairs = structuralPairs(query);
  if (!pairs) return null;
  const [id, p, source, env = impliedEnvironment] = STRUCTURAL_KEYS.map((key) => pairs.get(key));
  if ((env === "pro" ? "prod" : env) !== environment) return null;

  const target = (kind: string, name: string, locator: Record<string, string>) => {
    const options = { ...locator, env: environment };
    const key = [region, environment, kind, name].join("|");
    return { key, query: new URLSearchParams(options).toString(), options };
  };
  if (p !== undefined) {
    const isAlone = id === undefined && source === undefined;
    return isAlone && isShortToken(p) ? target("short", p, { p }) : null;
  }
  if (!isSceneId(id)) return null;
  if (source === undefined) return target("algorithm", id, { id });
  return SOURCES.includes(source) ? target(source, id, { id, source }) : null;
}

/** Stricter than `URLSearchParams`, which lets malformed escapes pass. */
function structuralPairs(query: string): Map<string, string> | null {
  if (query.length > MAX_TEXT || !isCleanLink(query) || query.includes("#")) return null;
  const pairs = new Map<string, string>();
  for (const piece of query.split("&")) {
    const [name = "", ...rest] = piece.split("=");
    const key = decoded(name);
    const value = decoded(rest.join("="));
    if (key === null || value === null || pairs.has(key)) return null;
    if (STRUCTURAL_KEYS.includes(key)) pairs.set(key, value);
  }
  return pairs;
}

function decoded(part: string): string | null {
  try {
    const text = decodeURIComponent(part.replaceAll("+", " "));
    return hasControl(text) ? null : text;
  } catch {
    return null;
  }
}
