/** Opens the mini-program's own share and paste pages. Only public locators and titles reach it. */
import { config } from "../../../distribution/deployment-config.ts";
import { deploymentOrigins } from "../../../distribution/deployment-origins.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { displayError } from "../../../localization/display-errors.ts";
import { appendShellLocale } from "../../../localization/shell-display-locale.ts";
import { httpUrl, isSceneId } from "../../reads/share-locator.ts";
import { hasOnlyKeys, isControl, parsedJson } from "../outside-text.ts";
import { fragmentPairs } from "../page-address.ts";
import { hasMiniAgent, hasMiniFlag, miniShareHost } from "./mini-host.ts";
import {
  askIsMiniProgram,
  hostAnswer,
  type LoadMiniSdk,
  loadMiniShareSdk,
  type MiniHost,
  type MiniProgram,
  SDK_WAIT_MS,
} from "./mini-sdk.ts";
import { COVER_KEY, MAX_CARD_TITLE } from "./mini-share-card.ts";

export { loadMiniShareSdk, miniShareHost };

const LOCATOR_KEYS = ["id", "source", "env"];
const TICKET = /^[a-f0-9]{16}:[1-9][0-9]{0,10}$/;

function acceptedEnvironments(environment: string): unknown[] {
  if (environment === "test") return ["test"];
  if (environment === "prod" || environment === "pro") return ["pro", "prod"];
  throw displayError("空间分享环境无效");
}

function readShareLink(value: string, environments: unknown[]) {
  const invalid = displayError("空间分享地址无效");
  if (!httpUrl(value)) throw invalid;
  const { origin, pathname, hash, searchParams: query } = new URL(value);
  const [id, source, env] = LOCATOR_KEYS.map((key) => query.get(key) ?? undefined);
  const fits =
    origin === deploymentOrigins.cnShare &&
    pathname === "/" &&
    !hash &&
    hasOnlyKeys(query, LOCATOR_KEYS) &&
    [undefined, "ruskel", "ruskel_tool"].includes(source) &&
    (env === undefined || environments.includes(env));
  if (!fits || !isSceneId(id)) throw invalid;
  return { id, source };
}

/** The ticket of the page's cover, when that shows the linked room. */
function coverTicket(
  page: string | undefined,
  link: { id: string; source: string | undefined },
  environments: unknown[],
): string | undefined {
  const marker = page && httpUrl(page) && parsedJson(fragmentPairs(new URL(page)).get(COVER_KEY));
  if (!isRecord(marker)) return undefined;
  const { scene, ticket, ...others } = marker;
  const fits =
    Object.keys(others).length === 0 &&
    isRecord(scene) &&
    Object.keys(scene).every((key) => LOCATOR_KEYS.includes(key)) &&
    scene.id === link.id &&
    scene.source === link.source &&
    environments.includes(scene.env);
  return fits && typeof ticket === "string" && TICKET.test(ticket) ? ticket : undefined;
}

/** Throws an error for display when the link is not one that the host's share page takes. */
export function miniSpaceShareRoute(
  value: string,
  title = "",
  { environment = "prod", page }: { environment?: string; page?: string } = {},
): string {
  const environments = acceptedEnvironments(environment);
  const link = readShareLink(value, environments);
  const plain = [...title].filter(
    (character) => !isControl(character) && !"<>".includes(character),
  );
  const pairs = Object.entries({
    ...link,
    env: environment === "test" ? "test" : undefined,
    cover_ticket: coverTicket(page, link, environments),
    title: plain.join("").trim().slice(0, MAX_CARD_TITLE),
  }).filter((pair): pair is [string, string] => Boolean(pair[1]));
  // The cut may leave half an emoji, on which `encodeURIComponent` would throw.
  return `/pages/space-share/index?${new URLSearchParams(pairs)}`;
}

/** "opened" says that the host took the navigation, never that anything was sent. */
export type MiniOpenResult = "opened" | "unavailable" | "pending" | "web";

export interface MiniOpenOptions {
  root?: Window;
  load?: LoadMiniSdk;
  /** The visitor still waits for the page. */
  active?(): boolean;
  timeoutMs?: number;
}

const opening = new WeakSet<MiniHost>();

async function openAlone(host: MiniHost, open: () => Promise<MiniOpenResult>) {
  if (opening.has(host)) return "pending";
  opening.add(host);
  try {
    return await open();
  } catch {
    return "unavailable";
  } finally {
    opening.delete(host);
  }
}

async function navigate(sdk: MiniProgram, url: string, timeoutMs: number) {
  const isTaken = await hostAnswer<boolean>(timeoutMs, (answer) =>
    sdk.navigateTo({ url, success: () => answer(true), fail: () => answer(false) }),
  );
  return isTaken ? "opened" : "unavailable";
}

export async function openMiniSpaceShare({
  url,
  title,
  environment = config.shareEnvironment,
  root = window,
  load = loadMiniShareSdk,
  active = () => true,
  timeoutMs = SDK_WAIT_MS,
}: MiniOpenOptions & {
  url: string;
  title?: string;
  environment?: string;
}): Promise<MiniOpenResult> {
  const host = miniShareHost(root);
  if (!hasMiniFlag(host) && !hasMiniAgent(host)) return "web";
  return openAlone(host, async () => {
    const route = miniSpaceShareRoute(url, title, { environment, page: host.location.href });
    const sdk = await load(host);
    if (!sdk || !active()) return "unavailable";
    // Asked even with the flag: an SDK that isn't ready would queue the navigation for later.
    const isInside = await askIsMiniProgram(sdk, timeoutMs);
    if (!active()) return "unavailable";
    if (isInside === true) return navigate(sdk, route, timeoutMs);
    return isInside === false && !hasMiniFlag(host) ? "web" : "unavailable";
  });
}

export function openMiniClipboardEntry({
  root = window,
  load = loadMiniShareSdk,
  active = () => true,
  timeoutMs = SDK_WAIT_MS,
}: MiniOpenOptions = {}): Promise<MiniOpenResult> {
  const host = miniShareHost(root);
  return openAlone(host, async () => {
    const visit = new AbortController();
    const { signal } = visit;
    const isLive = () => !signal.aborted && !host.document.hidden && active();
    host.addEventListener("pagehide", () => visit.abort(), { signal });
    host.document.addEventListener(
      "visibilitychange",
      () => host.document.hidden && visit.abort(),
      {
        signal,
      },
    );
    try {
      const sdk = isLive() && (await load(host));
      if (!sdk || !isLive()) return "unavailable";
      if ((await askIsMiniProgram(sdk, timeoutMs)) !== true || !isLive()) return "unavailable";
      return await navigate(
        sdk,
        appendShellLocale("/pages/clipboard-entry/index", host),
        timeoutMs,
      );
    } finally {
      visit.abort();
    }
  });
}
