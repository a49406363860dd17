import { abortError } from "../../lib/abort.ts";
import { createSharedReads } from "../../scene-assets/shared-reads.ts";
import type { ResourceReadOptions } from "../reads/share-client.ts";

export type ReadResource = (url: string, options: ResourceReadOptions) => Promise<unknown>;

/**
 * Lets concurrent readers of one sidecar share a request. Each gets a copy of its own, so that none
 * can alter another's value; nothing is kept once the read has settled.
 */
export function createSidecarReadCoalescer(read: ReadResource) {
  const reads = createSharedReads<unknown>(() => abortError("Scene sidecar request cancelled"));
  let started = 0;
  let shared = 0;

  async function readSidecar(url: string, options: ResourceReadOptions = {}): Promise<unknown> {
    const { type = "json", business, exactUrl = false, signal } = options;
    if (business || type === "blob") return read(url, options);
    const key = `${type}:${exactUrl}:${resolved(url)}`;
    if (!signal?.aborted) reads.has(key) ? shared++ : started++;
    const value = await reads.join(key, (own) => read(url, { ...options, type, signal: own }), {
      signal,
    });
    return copyOf(value);
  }

  return {
    readSidecar,
    diagnostics: () => ({ started, shared, inflight: reads.size }),
  };
}

function resolved(url: string): string {
  try {
    const absolute = new URL(url, globalThis.location?.href);
    absolute.hash = "";
    return absolute.href;
  } catch {
    return url;
  }
}

function copyOf(value: unknown): unknown {
  if (value instanceof ArrayBuffer) return value.slice(0);
  try {
    return value instanceof Object ? structuredClone(value) : value;
  } catch {
    return value;
  }
}
