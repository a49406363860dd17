/**
 * Starts a worker that builds triangle indices; it belongs to the caller. Null where the platform has
 * none, which costs its user time only.
 */
export function createPresenceGeometryWorker(): Worker | null {
  if (typeof Worker === "undefined") return null;
  return new Worker(new URL("./geometry-index-worker.ts", import.meta.url), { type: "module" });
}
