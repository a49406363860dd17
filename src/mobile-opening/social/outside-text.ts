/** Rules for texts that come from links, the clipboard, data files and the account shell. */

export const isControl = (character: string) => character < " " || character === "\u007f";

export const hasControl = (text: string) => [...text].some(isControl);

/** Holds nothing that a URL parser would drop or bend. */
export const isCleanLink = (text: unknown): text is string =>
  typeof text === "string" && !/[\s\\]/.test(text) && !hasControl(text);

/** Not empty, not padded, free of control characters, and at most `limit` UTF-16 units long. */
export const isPlainId = (text: unknown, limit: number): text is string =>
  isVisibleText(text, limit) && text === text.trim() && !hasControl(text);

export const isVisibleText = (text: unknown, limit = Number.POSITIVE_INFINITY): text is string =>
  typeof text === "string" && text.trim() !== "" && text.length <= limit;

/** In code points, as visitors count. */
export const characterCount = (text: string) => [...text].length;

/** A short link's token, as long as the clipboard and the share card take it. */
export const isShortToken = (text: unknown): text is string =>
  typeof text === "string" && /^st_[A-Za-z0-9_-]{1,240}$/.test(text);

/** Whether the query has no other keys than these, and none of them twice. */
export function hasOnlyKeys(query: URLSearchParams, allowed: readonly string[]): boolean {
  const keys = [...query.keys()];
  return new Set(keys).size === keys.length && keys.every((key) => allowed.includes(key));
}

/** The value of a JSON text; undefined for anything else. */
export function parsedJson(text: string | null): unknown {
  try {
    return JSON.parse(text ?? "");
  } catch {
    return undefined;
  }
}
