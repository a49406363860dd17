/** Downloaded pet models under one budget. Readers of one address share one request and one buffer. */
import { abortError, unlessAborted } from "../../../../lib/abort.ts";
import {
  type FileProgress,
  isDistrusted,
  type OptionalFileOptions,
} from "../../../../optional-assets/optional-file.ts";
import { unnoticed } from "../../diagnostics/presence-tasks.ts";
import { MAX_PET_MODEL_BYTES, overBudget, readPetModel } from "./pet-model-response.ts";

interface Lease {
  signal?: AbortSignal;
  current?(): boolean;
  onProgress?(progress: FileProgress): void;
}

interface Entry {
  readonly url: string;
  /** Aborted, with the reason, when the entry leaves the cache. */
  readonly life: AbortController;
  readonly leases: Set<Lease>;
  /** Bytes that it counts for: those received so far. */
  size: number;
  complete: boolean;
  load: Promise<ArrayBuffer>;
}

interface Cache {
  readonly maxBytes: number;
  readonly fetchBytes: OptionalFileOptions["fetcher"];
  /** Least recently acquired first. */
  readonly entries: Map<string, Entry>;
  epoch: number;
  disposed: boolean;
}

const cancelled = () => abortError("宠物资源缓存请求已取消");

const sizeOf = (entries: Entry[]) => entries.reduce((sum, { size }) => sum + size, 0);

function retire({ entries }: Cache, entry: Entry, reason: unknown = cancelled()): void {
  if (entries.get(entry.url) === entry) entries.delete(entry.url);
  entry.life.abort(reason);
}

/** Makes room by dropping what is complete and unused; downloads and leased bytes are never dropped. */
function reserve(cache: Cache, entry: Entry, size: number): void {
  const others = () => [...cache.entries.values()].filter((other) => other !== entry);
  while (sizeOf(others()) + size > cache.maxBytes) {
    const unused = others().find(({ complete, leases }) => complete && !leases.size);
    if (!unused) throw overBudget();
    retire(cache, unused);
  }
  entry.size = size;
}

function tell({ current, onProgress }: Lease, progress: FileProgress): void {
  unnoticed(() => current?.() !== false && onProgress?.(progress));
}

async function download(cache: Cache, entry: Entry): Promise<ArrayBuffer> {
  const { signal } = entry.life;
  signal.throwIfAborted();
  const { maxBytes, fetchBytes: fetcher } = cache;
  const bytes = await readPetModel(entry.url, {
    signal,
    fetcher,
    maxBytes,
    onProgress(progress) {
      reserve(cache, entry, progress.loaded);
      for (const lease of entry.leases) tell(lease, progress);
    },
  });
  entry.complete = true;
  return bytes;
}

function openEntry(cache: Cache, url: string): Entry {
  const life = new AbortController();
  // A microtask later, so that the first lease is in place before any request.
  const work = Promise.resolve().then(() => download(cache, entry));
  const load = unlessAborted(work, life.signal);
  const entry: Entry = { url, life, leases: new Set(), size: 0, complete: false, load };
  load.catch((error: unknown) => retire(cache, entry, error));
  return entry;
}

async function acquire(cache: Cache, url: string, { ...lease }: Lease = {}) {
  const { signal, current } = lease;
  signal?.throwIfAborted();
  if (cache.disposed || current?.() === false) throw cancelled();
  if (!url) throw new TypeError("Pet model URL required");
  const held = cache.entries.get(url);
  // Its bytes are there, but no model was in them.
  if (held?.complete && isDistrusted(url)) retire(cache, held);
  const entry = cache.entries.get(url) ?? openEntry(cache, url);
  const hit = entry.complete;
  cache.entries.delete(url);
  cache.entries.set(url, entry);

  function release(): void {
    signal?.removeEventListener("abort", release);
    if (entry.leases.delete(lease) && !entry.leases.size && !entry.complete) retire(cache, entry);
  }
  entry.leases.add(lease);
  signal?.addEventListener("abort", release);
  try {
    const bytes = await unlessAborted(entry.load, signal);
    signal?.throwIfAborted();
    if (entry.life.signal.aborted || current?.() === false) throw cancelled();
    tell(lease, { loaded: bytes.byteLength, total: bytes.byteLength });
    return { bytes, hit, release };
  } catch (error) {
    release();
    throw error;
  }
}

export type PetModelByteCache = ReturnType<typeof createPetModelByteCache>;

export function createPetModelByteCache({
  maxBytes = MAX_PET_MODEL_BYTES,
  fetchBytes,
}: Partial<Pick<Cache, "maxBytes" | "fetchBytes">> = {}) {
  const cache: Cache = { maxBytes, fetchBytes, entries: new Map(), epoch: 0, disposed: false };

  function clear(): void {
    cache.epoch += 1;
    for (const entry of cache.entries.values()) retire(cache, entry);
  }

  return {
    /** The bytes are shared: nobody may change or transfer them. They stay cached until `release`. */
    acquire: (url: string, lease?: Lease) => acquire(cache, url, lease),
    /** Whether acquiring would download nothing. */
    holds: (url: string) => cache.entries.get(url)?.complete === true,
    clear,
    dispose(): void {
      cache.disposed = true;
      clear();
    },
    diagnostics() {
      const entries = [...cache.entries.values()];
      const retainedBytes = sizeOf(entries.filter(({ complete }) => complete));
      const pendingBytes = sizeOf(entries) - retainedBytes;
      return { entries: entries.length, retainedBytes, pendingBytes, maxBytes, epoch: cache.epoch };
    },
  };
}
