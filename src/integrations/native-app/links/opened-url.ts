/** An address that the system handed to the app. */
export interface OpenedUrl {
  /** With its colon. */
  scheme: string;
  host: string;
  path: string;
  query: URLSearchParams;
}

/** The host gives nothing back to the path, or refusing a long address would take quadratic time. */
const PARTS = /^([a-z][a-z0-9+.-]*:)(?:\/\/([^/?#]*)(?![^/?#]))?([^?#]*)(\?[^#]*)?#?$/i;

/**
 * Null for an address with a fragment, and for a web address with a user name, password or port. The
 * app's own schemes are read by hand: older Android web views give them an empty host and a path that
 * begins with `//`. Their `host` holds all that stands there.
 */
export function parseOpenedUrl(value: unknown): OpenedUrl | null {
  const parts = typeof value === "string" && PARTS.exec(value.trim());
  if (!parts) return null;
  const [whole, scheme, host = "", path, query] = parts;
  if (scheme.toLowerCase() === "https:") return parseHttps(whole);
  return { scheme: scheme.toLowerCase(), host, path, query: new URLSearchParams(query) };
}

function parseHttps(value: string): OpenedUrl | null {
  try {
    const url = new URL(value);
    if (url.username || url.password || url.port) return null;
    return { scheme: url.protocol, host: url.host, path: url.pathname, query: url.searchParams };
  } catch {
    return null;
  }
}

export const originOf = ({ scheme, host }: OpenedUrl) => `${scheme}//${host}`;

/** The value of a key that is there exactly once. */
export function onlyValue(query: URLSearchParams, key: string): string | undefined {
  const values = query.getAll(key);
  return values.length === 1 ? values[0] : undefined;
}
