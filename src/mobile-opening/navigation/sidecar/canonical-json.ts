import { sha256Hex } from "../../../lib/digest.ts";

export const IDENTITY_INVALID = "legacy-navigation-identity-invalid";

const MAX_DEPTH = 40;

const isIndex = (name: string) => /^(0|[1-9]\d*)$/.test(name) && Number(name) <= 2 ** 32 - 2;

function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null) return false;
  return [Object.prototype, null].includes(Object.getPrototypeOf(value));
}

function write(value: unknown, depth: number): string {
  if (depth > MAX_DEPTH) throw new Error(IDENTITY_INVALID);
  const isScalar = value === null || typeof value === "string" || typeof value === "boolean";
  if (isScalar || Number.isFinite(value)) return JSON.stringify(value);
  if (Array.isArray(value)) return `[${Array.from(value, (item) => write(item, depth + 1))}]`;
  if (!isPlainRecord(value)) throw new Error(IDENTITY_INVALID);
  const names = Object.keys(value).filter((name) => value[name] !== undefined);
  // A record lists the names that look like indices first, and in numeric order.
  const ordered = [...names.filter(isIndex), ...names.filter((name) => !isIndex(name)).sort()];
  return `{${ordered.map((name) => `${JSON.stringify(name)}:${write(value[name], depth + 1)}`)}}`;
}

/** The one text of plain data, whatever the order of its members. Throws for anything else. */
export const canonicalNavigationJSON = (value: unknown): string => write(value, 0);

/** Null where there is no such text. */
export function canonicalTextOf(value: unknown): string | null {
  try {
    return canonicalNavigationJSON(value);
  } catch {
    return null;
  }
}

export function isSameData(a: unknown, b: unknown): boolean {
  const text = canonicalTextOf(a);
  return text !== null && text === canonicalTextOf(b);
}

export const navigationDigest = async (value: unknown) =>
  sha256Hex(new TextEncoder().encode(canonicalNavigationJSON(value)));
