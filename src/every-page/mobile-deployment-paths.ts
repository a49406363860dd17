import { deploymentOrigins } from "../distribution/deployment-origins.ts";

/** Folders that a release puts its pages in; what stands before them is the release's public root. */
const RELEASE_FOLDER = /\/(?:mobile-opening(?:-v\d+)?|marquil-roam|wall-studio)(?=\/|$)/;
/** Folders under which the website mounts a release. */
const MOUNT_FOLDER = /\/(?:app|Marquil-mobile)(?=\/|$)/;
/** Lets a bare path pass through the URL parser. */
const PLACEHOLDER = "https://placeholder.invalid";

const currentPage = () => globalThis.location?.href ?? "/";

/** A URL that names a folder of the page's own origin and nothing else. */
function plainSameOrigin(url: URL, page: URL): boolean {
  return url.origin === page.origin && !url.username && !url.password && !url.search && !url.hash;
}

/** The website shows the stable address `/app/` while a base element pins the deployed release. */
function canonicalBase(page: URL): string | null {
  if (
    page.pathname !== "/app/" ||
    !/^https?:$/.test(page.protocol) ||
    page.searchParams.has("miniapp") ||
    !document.documentElement.hasAttribute("data-tolvane-canonical-web")
  ) {
    return null;
  }
  const href = document.querySelector("base[href]")?.getAttribute("href");
  if (!href) return null;
  const base = new URL(href, page);
  const releaseFolder = /\/(?:mobile-opening|marquil-roam|wall-studio)\/$/.test(base.pathname);
  return releaseFolder && plainSameOrigin(base, page) ? base.href : null;
}

/** A mini-program build names its number and source on the base element; all three must agree. */
function miniProgramBase(page: URL): string | null {
  const build = /^\/app\/mobile-opening-v([1-9]\d*)\/index\.html$/.exec(page.pathname)?.[1];
  if (!build || page.origin !== deploymentOrigins.productWeb) return null;
  const element = document.querySelector<HTMLBaseElement>(
    "base[data-tolvane-mini-build][data-tolvane-mini-source]",
  );
  const source = element?.getAttribute("data-tolvane-mini-source") ?? "";
  if (
    element?.getAttribute("data-tolvane-mini-build") !== build ||
    !/^[0-9a-f]{40}$/.test(source)
  ) {
    return null;
  }
  const base = new URL(element.href);
  const release = `/pro/mini-${build}-${source.slice(0, 8)}/app/mobile-opening/`;
  return base.pathname === release && plainSameOrigin(base, page) ? base.href : null;
}

/**
 * The document URL that public files resolve against. Only the current document may name another
 * one, through the base element that its build wrote; queries and fragments never do.
 */
export function publicAssetDocumentUrl(page: string = currentPage()): string {
  try {
    if (typeof document === "undefined" || page !== currentPage()) return page;
    const url = new URL(page);
    return canonicalBase(url) ?? miniProgramBase(url) ?? page;
  } catch {
    return page;
  }
}

/** The path, ending in "/", under which the public files of the current release lie. */
export function publicDeploymentBasePath(page?: string): string {
  const url = new URL(publicAssetDocumentUrl(page), PLACEHOLDER);
  // A path that starts with two slashes would be read as a host.
  const pathname = url.pathname.replace(/^\/+/, "/");
  const release = RELEASE_FOLDER.exec(pathname);
  // An installation folder of the phone shell may happen to be called "app".
  if (url.protocol === "file:") {
    return pathname.slice(0, (release?.index ?? pathname.lastIndexOf("/")) + 1);
  }
  const mount = MOUNT_FOLDER.exec(pathname);
  if (mount) return `${pathname.slice(0, mount.index)}${mount[0]}/`;
  return release ? pathname.slice(0, release.index + 1) : "/";
}

/**
 * Whether the URL parser would read the text as a host, a scheme or a way out of its folder. It
 * takes backslashes for slashes, drops tabs, line breaks and closing blanks, and decodes the dots
 * of `%2e%2e`.
 */
function leavesFolder(asset: string): boolean {
  return (
    /^[a-z][a-z0-9+.-]*:/i.test(asset) ||
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not pass
    /[\\\u0000-\u001f\u007f]/.test(asset) ||
    /(?:^|\/)(?:\.|%2e){2}(?=[/?#]| *$)/i.test(asset)
  );
}

/** The path of a file that ships with the release. Throws for anything that could lead elsewhere. */
export function publicAssetPath(asset: string, page?: string): string {
  if (leavesFolder(asset)) throw new TypeError("Expected a checked-in public asset path");
  return publicDeploymentBasePath(page) + asset.replace(/^\/+/, "");
}

export function publicAssetUrl(asset: string, page: string = currentPage()): string {
  return new URL(publicAssetPath(asset, page), new URL(page, PLACEHOLDER)).href;
}
