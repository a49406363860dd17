/** A JSON object, as opposed to an array, null or a primitive. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** Whether `value` has exactly the listed members, no more and no fewer. */
export function hasExactKeys(value: Record<string, unknown>, keys: readonly string[]): boolean {
  const own = Object.keys(value);
  return own.length === keys.length && keys.every((key) => Object.hasOwn(value, key));
}

/** A text without its outer white space, cut to so many UTF-16 units; empty for what is no text. */
export function trimmed(value: unknown, maxLength = Number.POSITIVE_INFINITY): string {
  return typeof value === "string" ? value.trim().slice(0, maxLength) : "";
}

/** A text that is neither empty nor padded, and has no control characters. */
export function isLabel(value: unknown, maxLength: number): value is string {
  return (
    typeof value === "string" &&
    value.length > 0 &&
    value.length <= maxLength &&
    value === value.trim() &&
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
    !/[\u0000-\u001f\u007f]/.test(value)
  );
}
