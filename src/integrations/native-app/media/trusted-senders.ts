/** Which windows may ask for a save: the app's own pages, while the visitor can see them. */
import { isSceneId } from "../../../mobile-opening/reads/share-locator.ts";
import { onlyValue } from "../links/opened-url.ts";

const MAX_FRAME_DEPTH = 8;

const isShown = (element: Element) =>
  element.isConnected && !element.closest('[hidden], [inert], [aria-hidden="true"]');

/** `URL.origin` says "null" for every address in the shell's own scheme, and so tells none apart. */
const isSameOrigin = (url: URL, { location }: Window) =>
  url.protocol === location.protocol && url.host === location.host;

export function trustedProductPhotoDocument(source: unknown, host: Window): boolean {
  if (source !== host || !host.document) return false;
  const { pathname } = host.location;
  if (pathname.endsWith("/mobile.html")) return true;
  const product = host.document.getElementById("opening-product-app");
  return pathname.endsWith("/mobile-opening/index.html") && product !== null && isShown(product);
}

/** The scene and context that a roaming page's address names; null for any other address. */
function roamingOf(url: URL, host: Window) {
  if (!isSameOrigin(url, host) || !url.pathname.endsWith("/marquil-roam/index.html")) return null;
  const scene = onlyValue(url.searchParams, "scene");
  const context = onlyValue(url.searchParams, "context");
  return isSceneId(scene) && (context === "catalog" || context === "editor")
    ? { scene, context }
    : null;
}

/** Every frame on the way up is shown and is ours, and the first was made for this very page. */
function isFramedOpenly(sender: Window, page: URL, host: Window): boolean {
  const sameValue = (url: URL, key: string) =>
    url.searchParams.get(key) === page.searchParams.get(key);
  let current = sender;
  for (let depth = 0; depth < MAX_FRAME_DEPTH && current !== host; depth++) {
    const frame = current.frameElement as HTMLIFrameElement | null;
    if (!frame || frame.contentWindow !== current || !isShown(frame)) return false;
    const declared = new URL(frame.getAttribute("src") ?? "", current.parent.location.href);
    const namesPage =
      declared.pathname === page.pathname &&
      sameValue(declared, "scene") &&
      sameValue(declared, "context");
    if (!isSameOrigin(declared, host) || (depth === 0 && !namesPage)) return false;
    current = current.parent;
  }
  return current === host;
}

export function trustedRoamPhotoSource(event: MessageEvent, host: Window): boolean {
  try {
    const sender = event.source as Window | null;
    if (!sender || event.origin !== host.location.origin) return false;
    if (trustedProductPhotoDocument(sender, host)) return true;
    const page = new URL(sender.location.href);
    const roaming = roamingOf(page, host);
    if (!roaming || event.data.scene !== roaming.scene || event.data.context !== roaming.context)
      return false;
    if (sender === host) return true;
    return page.searchParams.get("embedded") === "1" && isFramedOpenly(sender, page, host);
  } catch {
    return false;
  }
}
