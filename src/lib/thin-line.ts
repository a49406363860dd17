interface NetworkReport {
  effectiveType?: string;
}

/**
 * Whether the browser calls the connection slow; some never tell. On such a line the visitor's room
 * comes alone, then whoever lives in it, and then all that only accompanies them.
 */
export function isThinLine(
  connection = (globalThis.navigator as { connection?: NetworkReport } | undefined)?.connection,
): boolean {
  return /^(slow-2g|2g|3g)$/.test(connection?.effectiveType ?? "");
}
