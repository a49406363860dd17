import { config } from "../../distribution/deployment-config.ts";
import { deploymentOrigins } from "../../distribution/deployment-origins.ts";
import { displayError } from "../../localization/display-errors.ts";

/** The store that publishes the characters of each API origin's region. */
const CHARACTER_PUBLISHERS: ReadonlyMap<string, string> = new Map([
  [deploymentOrigins.cnDevelopmentApi, deploymentOrigins.cnModelStore],
  [deploymentOrigins.cnTestApi, deploymentOrigins.cnModelStore],
  [deploymentOrigins.cnRegionalApi, deploymentOrigins.cnModelStore],
  [deploymentOrigins.cnProductionApi, deploymentOrigins.cnModelStore],
  [deploymentOrigins.cnPreviewApi, deploymentOrigins.cnModelStore],
  [deploymentOrigins.globalTestApi, deploymentOrigins.globalModelStore],
  [deploymentOrigins.globalRegionalApi, deploymentOrigins.globalModelStore],
  [deploymentOrigins.globalProductionApi, deploymentOrigins.globalModelStore],
]);

const FOLDER = "/qmt/AICharacter/";
const LEGACY_MODEL = /^\/qmt\/AICharacter\/RiggedModel\/[^/]+\.glb$/;
const MAX_URL_LENGTH = 2048;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
const CONTROL = /[\u0000-\u001f\u007f]/;
const UNSAFE_TEXT = /[\s\\?#]/;
const DOT_SEGMENT = /(^|\/)\.{1,2}(\/|$)/;
/** Escapes that could hide a path segment, and "%" signs that escape nothing. */
const UNSAFE_ESCAPE = /%(2e|2f|5c|25|[01][0-9a-f]|7f|(?![0-9a-f]{2}))/i;

function parseUrl(value: string): URL | null {
  try {
    return new URL(value);
  } catch {
    return null;
  }
}

/** The character store of an API base; nothing for a base that is not one of the product's own. */
export function characterPublisher(apiBase: unknown): string | undefined {
  if (typeof apiBase !== "string" || CONTROL.test(apiBase) || /[\s\\%?#]/.test(apiBase))
    return undefined;
  const url = parseUrl(apiBase);
  if (!url || url.username || url.password) return undefined;
  const path = url.origin === deploymentOrigins.cnPreviewApi ? "/api/v1" : "/tolvane/api/v1";
  return url.pathname.replace(/\/$/, "") === path
    ? CHARACTER_PUBLISHERS.get(url.origin)
    : undefined;
}

export type CharacterAssetRule = {
  /** The file must end in ".glb". */
  model?: boolean;
  /** The model must lie in the one folder of the older catalogue. */
  legacy?: boolean;
  /** The text that a refused file fails with. */
  label?: string;
};

/**
 * Accepts character files from the deployment's own store, and from the CN store, where the shared
 * catalogue keeps its characters for both regions. Scene data never widens this. The check returns
 * the normalised URL and throws for any other file.
 */
export function createCharacterAssetCheck(apiBase: unknown) {
  const publisher = characterPublisher(apiBase);
  const characterOrigins = publisher ? [publisher, deploymentOrigins.cnModelStore] : [];
  return (
    raw: unknown,
    { model, legacy, label = "房主角色资源无效" }: CharacterAssetRule = {},
  ): string => {
    const url = plainUrl(raw);
    const published =
      url &&
      characterOrigins.includes(url.origin) &&
      url.pathname.startsWith(FOLDER) &&
      (!model || url.pathname.endsWith(".glb")) &&
      (!legacy || LEGACY_MODEL.test(url.pathname));
    if (!published) throw displayError(label);
    return url.href;
  };
}

/** An absolute URL whose path means what it shows; null for any other. */
function plainUrl(raw: unknown): URL | null {
  if (typeof raw !== "string" || raw.length > MAX_URL_LENGTH) return null;
  if (CONTROL.test(raw) || UNSAFE_TEXT.test(raw)) return null;
  if (DOT_SEGMENT.test(raw) || UNSAFE_ESCAPE.test(raw)) return null;
  const url = parseUrl(raw);
  if (!url || url.username || url.password) return null;
  const path = decodedPath(url);
  return path === null || CONTROL.test(path) || path.includes("\\") ? null : url;
}

function decodedPath(url: URL): string | null {
  try {
    return decodeURIComponent(url.pathname);
  } catch {
    return null;
  }
}

export const characterAssetUrl = createCharacterAssetCheck(config.ruskelToolApiBase);
