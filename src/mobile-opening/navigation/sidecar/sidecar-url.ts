import type { SceneResult } from "../../room-files/scene-result.ts";

const MAX_URL_LENGTH = 8192;
const MAX_VERSION_BYTES = 1024;
const REVISION_FOLDER = /^\/(?:[\w-]+\/)*[0-9a-f]{32}\/[0-9a-f]{24}\/$/;

interface SidecarPointer {
  url: string;
  sha256: string;
}

/** Where a sidecar lies, from its model's folder. */
export const sidecarPath = (version: number, sha256: string) =>
  `.derived/navigation/v${version}/${sha256}/navigation_artifact.json`;

const strictlyEncoded = (text: string) =>
  encodeURIComponent(text).replace(
    /[!'()*]/g,
    (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`,
  );

function namesOneVersion({ search, searchParams }: URL): boolean {
  const id = searchParams.get("versionId") ?? "";
  return (
    !["", "null"].includes(id.trim().toLowerCase()) &&
    new TextEncoder().encode(id).length <= MAX_VERSION_BYTES &&
    !/[\p{Cc}\p{Cf}\p{Cs}]/u.test(id) &&
    search === `?versionId=${strictlyEncoded(id)}`
  );
}

/** A query may only pin the stored version of the very file that belongs beside the model. */
function isVersionPin(url: URL, pointer: SidecarPointer, model: URL, version: number): boolean {
  const folder = model.pathname.slice(0, model.pathname.lastIndexOf("/") + 1);
  return (
    namesOneVersion(url) &&
    url.protocol === "https:" &&
    url.origin === model.origin &&
    !url.port &&
    pointer.url === url.href &&
    url.href.length <= MAX_URL_LENGTH &&
    REVISION_FOLDER.test(folder) &&
    url.pathname === folder + sidecarPath(version, pointer.sha256)
  );
}

/** The address that may be read for a descriptor, or null. */
export function resolveSidecarUrl(
  pointer: SidecarPointer,
  { model_url = "", manifest_url }: Partial<SceneResult>,
  version: number,
): string | null {
  const hasBlank = [...pointer.url].some((char) => char <= " " || char === "\x7f");
  if (hasBlank || pointer.url.includes("#")) return null;
  try {
    const model = new URL(model_url);
    const url = new URL(pointer.url, manifest_url || model);
    const isTrusted =
      /^https?:$/.test(url.protocol) &&
      [model.origin, globalThis.location?.origin].includes(url.origin) &&
      !(url.username || url.password || url.hash);
    const isPinned = url.search !== "" || pointer.url.includes("?");
    return isTrusted && (!isPinned || isVersionPin(url, pointer, model, version)) ? url.href : null;
  } catch {
    return null;
  }
}
