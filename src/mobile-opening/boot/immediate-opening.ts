import { config, transportUrl } from "../../distribution/deployment-config.ts";
import { resolvedShellLocale } from "../../localization/shell-display-locale.ts";
import { holdOpeningRead, type OpeningReadScope } from "../reads/opening-read.ts";
import { parseEntry, type ShareEntry, sceneUrl } from "../reads/share-locator.ts";

/**
 * Starts the page's first public read while the page still parses: the shared room's scene for a
 * share link, else the first page of the room list. Pages that show neither read nothing.
 */
export function startOpeningRead(scope: OpeningReadScope): void {
  const { search, hash } = scope.location;
  const miniProgram = new URLSearchParams(search).get("miniapp");
  if (miniProgram !== null && !/^\d+\.\d+\.\d+$/.test(miniProgram)) return;
  try {
    const entry = parseEntry(search, hash);
    if (entry) holdSharedRoom(scope, entry);
    else if (!hash.startsWith("#/") || /^#\/(?:home)?(?:\?|$)/.test(hash)) holdRoomList(scope);
  } catch {
    // The home screen tells about an invalid link.
  }
}

/** Older kinds of link have no public service to read from. */
function holdSharedRoom(scope: OpeningReadScope, entry: ShareEntry): void {
  if (entry.kind !== "ruskel_tool") return;
  const url = transportUrl(sceneUrl(entry));
  holdOpeningRead(scope, { url, method: "GET", headers: { Accept: "application/json" } });
}

/** The very request of the catalogue's first page, which therefore takes this one over. */
function holdRoomList(scope: OpeningReadScope): void {
  holdOpeningRead(scope, {
    url: transportUrl(`${config.ruskelToolApiBase}/space-plaza/list`),
    method: "POST",
    body: JSON.stringify({ page: 1, page_size: 50 }),
    headers: {
      Accept: "application/json",
      "Accept-Language": resolvedShellLocale(scope.window),
      "Content-Type": "application/json",
    },
  });
}
