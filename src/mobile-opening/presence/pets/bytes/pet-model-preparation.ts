/** Reads the models of one room's pets ahead of their loading, one at a time. */
import { linkAbort, unlessAborted } from "../../../../lib/abort.ts";
import type { FileProgress } from "../../../../optional-assets/optional-file.ts";
import { unnoticed } from "../../diagnostics/presence-tasks.ts";
import type { PetModelByteCache } from "./pet-model-byte-cache.ts";
import { overBudget } from "./pet-model-response.ts";

export interface PetModelPreparationState {
  phase: "request" | "ready" | "failed" | "released";
  bytes?: number;
}

export interface PetModelOwner {
  /** Its abort disposes the preparation. */
  signal: AbortSignal;
  current(): boolean;
  onState?(state: PetModelPreparationState): void;
  /** Of one download; what is cached already costs nothing. */
  maxBytes?: number;
  onProgress?(progress: FileProgress & { fromCache: boolean }): void;
}

export type PetModelPreparation = ReturnType<typeof createPetModelPreparation>;

export function createPetModelPreparation(
  urls: readonly string[],
  { byteCache, ...firstOwner }: PetModelOwner & { byteCache: PetModelByteCache },
) {
  const life = new AbortController();
  const reads = new Map<string, Promise<ArrayBuffer>>();
  let queue: Promise<unknown> = Promise.resolve();
  let owner: PetModelOwner = firstOwner;
  const report = (state: PetModelPreparationState) => unnoticed(() => owner.onState?.(state));

  /** The lease ends as the bytes arrive: three held at once might not fit the cache's budget. */
  async function download(url: string): Promise<ArrayBuffer> {
    life.signal.throwIfAborted();
    const reading = linkAbort(life.signal);
    const fromCache = byteCache.holds(url);
    function onProgress({ loaded, total }: FileProgress): void {
      const { maxBytes = Number.POSITIVE_INFINITY } = owner;
      if (!fromCache && Math.max(loaded, total) > maxBytes) reading.abort(overBudget());
      else owner.onProgress?.({ loaded, total, fromCache });
    }
    report({ phase: "request" });
    try {
      const current = () => owner.current();
      const { bytes, release } = await byteCache.acquire(url, {
        signal: reading.signal,
        current,
        onProgress,
      });
      release();
      report({ phase: "ready", bytes: bytes.byteLength });
      return bytes;
    } catch (error) {
      if (!life.signal.aborted) report({ phase: "failed" });
      throw error;
    } finally {
      reading.release();
    }
  }

  function begin(url: string): Promise<ArrayBuffer> {
    const known = reads.get(url);
    if (known) return known;
    const read = queue.then(() => download(url));
    reads.set(url, read);
    queue = read.then(
      () => {},
      () => reads.delete(url),
    );
    return read;
  }

  function dispose(): void {
    if (life.signal.aborted) return;
    owner.signal.removeEventListener("abort", dispose);
    life.abort();
    reads.clear();
    report({ phase: "released" });
  }

  function rebind(next: PetModelOwner): void {
    owner.signal.removeEventListener("abort", dispose);
    owner = next;
    if (next.signal.aborted) dispose();
    else next.signal.addEventListener("abort", dispose);
  }

  rebind(firstOwner);
  return {
    /** It holds or is reading these bytes. A read that failed is forgotten. */
    has: (url: string) => reads.has(url),
    read: (url: string, signal?: AbortSignal) => unlessAborted(begin(url), signal),
    prime(wanted = urls): void {
      for (const url of wanted) void begin(url);
    },
    /** Hands what was read, and is being read, to a new owner. */
    rebind,
    dispose,
  };
}
