import { abortableDelay } from "../lib/abort.ts";
import { MIB } from "../lib/bytes.ts";
import { waitFor } from "./scene-loading.ts";

const MAX_CAPACITY = 512 * MIB;
/** Bound of one stored file, and of all files that wait to be written. */
const MAX_WRITE_BYTES = 64 * MIB;
const MAX_PENDING_WRITES = 8;
/** As soon as more files wait, none is held back any longer, or further ones would find no place. */
const MAX_DELAYED_WRITES = 4;
const SIZE_HEADER = "x-marquil-bytes";
/** When the file was written. Later uses count only in this page: to note one here is to write the file anew. */
const USED_HEADER = "x-marquil-used";

/** A file's bytes as they arrived, shared by all who hold them: nobody alters or transfers them. */
export type AssetContent = Blob | ArrayBuffer;

export const contentSize = (content: AssetContent) =>
  content instanceof Blob ? content.size : content.byteLength;

export const contentBlob = (content: AssetContent) =>
  content instanceof Blob ? content : new Blob([content]);

/** A copy that belongs to the caller. */
export async function contentBytes(content: AssetContent): Promise<ArrayBuffer> {
  return content instanceof Blob ? content.arrayBuffer() : content.slice(0);
}

export interface AssetStoreOptions {
  cacheStorage: CacheStorage | undefined;
  /** On phones that stay on iOS 15 or 16 it can't estimate. */
  storageManager: Partial<Pick<StorageManager, "estimate">> | undefined;
  cacheName: string;
  maxBytes: number;
  mayPersist: (url: string) => boolean;
  storageTimeoutMs: number;
  now: () => number;
}

export interface PendingWrite {
  url: string;
  /** Dropped when the write has settled or the store was disposed. */
  content: AssetContent | null;
  size: number;
  mark: number;
  writing: boolean;
  due: Promise<void>;
  done: Promise<void>;
}

/**
 * Compressed files on disk, bounded by evicting what was used longest ago. Every failure of the
 * platform's storage ends here: a read then finds nothing and a write stores nothing. URLs are
 * canonical. Deletes and writes have no time-out, because a write given up on could still land
 * later and undo an invalidation; one queue keeps them in order.
 */
export function createAssetStore(options: AssetStoreOptions) {
  const { cacheStorage, storageTimeoutMs, now } = options;
  const index = new Map<string, { size: number; used: number }>();
  /** Invalidated URLs; a mark stays until a newer copy has been written. */
  const marks = new Map<string, number>();
  const pending = new Set<PendingWrite>();
  const latestWrite = new Map<string, PendingWrite>();
  let lastMark = 0;
  let capacity = Math.max(0, Math.min(MAX_CAPACITY, options.maxBytes));
  let diskBytes = 0;
  let pendingBytes = 0;
  let hits = 0;
  let disposed = false;
  let store: Cache | null = null;
  let opened: Promise<Cache | null> | undefined;
  let inventoried: Promise<void> | undefined;
  let queue: Promise<void> = Promise.resolve();
  let delays = new AbortController();

  const timed = <T>(operation: () => Promise<T>) => storageAnswer(operation, storageTimeoutMs);
  const markOf = (url: string) => marks.get(url) ?? 0;
  const mayPersist = (url: string) => {
    try {
      return options.mayPersist(url) === true;
    } catch {
      return false;
    }
  };

  function open(): Promise<Cache | null> {
    if (disposed || !cacheStorage || capacity === 0) return Promise.resolve(null);
    opened ??= timed(() => cacheStorage.open(options.cacheName)).then(
      (cache) => (store = disposed ? null : cache),
      () => null,
    );
    return opened;
  }

  function inventory(): Promise<void> {
    inventoried ??= takeInventory().catch(() => {
      store = null;
      index.clear();
      diskBytes = 0;
    });
    return inventoried;
  }

  async function takeInventory(): Promise<void> {
    const cache = await open();
    if (!cache) return;
    await lowerCapacity();
    for (const request of await timed(() => cache.keys())) {
      const response = await timed(() => cache.match(request));
      if (disposed) return;
      const size = Number(response?.headers.get(SIZE_HEADER));
      if (!Number.isFinite(size) || size <= 0) await cache.delete(request);
      else if (!index.has(request.url)) {
        const used = Number(response?.headers.get(USED_HEADER)) || 0;
        // Written while the clock was ahead, it would outlive all others.
        record(request.url, size, used > now() ? 0 : used);
      }
    }
    if (!disposed) await evictTo(capacity);
  }

  async function lowerCapacity(): Promise<void> {
    const estimate = options.storageManager?.estimate?.bind(options.storageManager);
    if (!estimate) return;
    const { quota = 0 } = await timed(estimate).catch(() => ({ quota: 0 }));
    if (Number.isFinite(quota) && quota > 0) capacity = Math.min(capacity, Math.floor(quota / 5));
  }

  function record(url: string, size: number, used: number): void {
    forget(url);
    index.set(url, { size, used });
    diskBytes += size;
  }

  function forget(url: string): void {
    diskBytes -= index.get(url)?.size ?? 0;
    index.delete(url);
  }

  async function evictTo(target: number): Promise<void> {
    const oldestFirst = [...index].sort(([, a], [, b]) => a.used - b.used);
    for (const [url] of oldestFirst) {
      if (diskBytes <= target || !store) return;
      await store.delete(url);
      forget(url);
    }
  }

  async function read(url: string): Promise<Blob | null> {
    try {
      const cache = await open();
      void inventory();
      if (!cache || !store || disposed || marks.has(url) || !mayPersist(url)) return null;
      const stale = () => disposed || marks.has(url);
      const response = await timed(() => cache.match(url));
      if (stale()) return null;
      if (!response) {
        forget(url);
        return null;
      }
      const blob = await timed(() => response.blob());
      if (stale()) return null;
      if (blob.size !== Number(response.headers.get(SIZE_HEADER))) {
        void invalidate(url);
        return null;
      }
      const known = index.get(url);
      if (known) known.used = now();
      else record(url, blob.size, now());
      hits++;
      return blob;
    } catch {
      return null;
    }
  }

  function enqueue(step: () => Promise<void>): Promise<void> {
    const done = queue.then(step).catch(() => {});
    queue = done;
    return done;
  }

  /** Sends all files that are held back to the disk now. */
  function endDelays(): void {
    delays.abort();
    delays = new AbortController();
  }

  /**
   * Completes when the write has settled, whether or not anything was stored. Handing megabytes to
   * the disk costs a phone time that a room needs for its first frame, hence the delay.
   */
  function write(url: string, content: AssetContent, mark: number, delayMs: number): Promise<void> {
    const size = contentSize(content);
    const limit = Math.min(capacity, MAX_WRITE_BYTES);
    const fits = size > 0 && size <= limit && pendingBytes + size <= limit;
    if (disposed || !cacheStorage || !fits || pending.size >= MAX_PENDING_WRITES) {
      return Promise.resolve();
    }
    if (!mayPersist(url)) return Promise.resolve();
    const entry: PendingWrite = {
      url,
      content,
      size,
      mark,
      writing: false,
      due: abortableDelay(delayMs, delays.signal).catch(() => {}),
      done: Promise.resolve(),
    };
    pending.add(entry);
    pendingBytes += size;
    latestWrite.set(url, entry);
    if (pending.size > MAX_DELAYED_WRITES) endDelays();
    entry.done = enqueue(() => persist(entry)).then(() => release(entry));
    return entry.done;
  }

  function release(entry: PendingWrite): void {
    entry.content = null;
    if (pending.delete(entry)) pendingBytes -= entry.size;
    if (latestWrite.get(entry.url) === entry) latestWrite.delete(entry.url);
  }

  async function persist(entry: PendingWrite): Promise<void> {
    await inventory();
    if (store) await entry.due;
    const { url, content, size } = entry;
    const stale = () => disposed || markOf(url) !== entry.mark;
    if (!store || !content || size > capacity || stale()) return;
    await evictTo(capacity - size);
    if (stale()) return;
    entry.writing = true;
    const put = () => store!.put(url, storedResponse(content, now()));
    try {
      await put();
    } catch (error) {
      if ((error as Error)?.name !== "QuotaExceededError" || disposed) return;
      await evictTo(Math.max(0, diskBytes - Math.max(size, capacity * 0.25)));
      if (stale()) return;
      await put();
    }
    if (stale()) return;
    record(url, size, now());
    marks.delete(url);
  }

  /** From the call on no read answers the stored copy; completes when it is gone, or after the time-out. */
  async function invalidate(url: string): Promise<void> {
    marks.set(url, ++lastMark);
    const gone = enqueue(async () => {
      await inventory();
      if (!store || disposed) return;
      await store.delete(url).catch(() => {});
      forget(url);
    });
    endDelays();
    await timed(() => gone).catch(() => {});
  }

  async function drain(): Promise<void> {
    await inventory();
    for (let last: Promise<void> | undefined; last !== queue; ) {
      endDelays();
      last = queue;
      await last;
    }
  }

  return {
    read,
    write,
    invalidate,
    drain,
    markOf,
    /** Bytes that are still on their way to the disk and have not been invalidated since. */
    pendingWrite(url: string): PendingWrite | null {
      const entry = latestWrite.get(url);
      return entry?.content && entry.mark === markOf(url) ? entry : null;
    },
    has: (url: string) => index.has(url) && !marks.has(url),
    async canStore(): Promise<boolean> {
      await inventory();
      return !disposed && store !== null && capacity > 0;
    },
    stats: () => ({
      diskBytes,
      bytesStored: diskBytes,
      entryCount: index.size,
      capacityBytes: capacity,
      pendingStores: pending.size,
      pendingStoreBytes: pendingBytes,
      storageAvailable: store !== null,
      hits,
    }),
    /** What is stored stays for the next page; a write that has begun runs to its end. */
    dispose(): void {
      disposed = true;
      for (const entry of pending) if (!entry.writing) release(entry);
      index.clear();
      marks.clear();
      diskBytes = 0;
    },
  };
}

function storedResponse(content: AssetContent, used: number): Response {
  return new Response(content, {
    headers: {
      "content-type": (content instanceof Blob && content.type) || "application/octet-stream",
      [SIZE_HEADER]: String(contentSize(content)),
      [USED_HEADER]: String(used),
    },
  });
}

/** A timer that fires this much too late was held up by the page's own work. */
const LATE_TIMER_MS = 50;

/**
 * The storage is given up for the whole visit when it doesn't answer. A page that was too busy to
 * hear the answer, as when it builds its planet on a slow phone, therefore listens once more.
 */
async function storageAnswer<T>(operation: () => Promise<T>, timeoutMs: number): Promise<T> {
  const due = performance.now() + timeoutMs;
  const answer = Promise.resolve().then(operation);
  const wait = () => waitFor(() => answer, { timeoutMs, label: "Local scene storage" });
  return wait().catch((error) => {
    if (performance.now() > due + LATE_TIMER_MS) return wait();
    throw error;
  });
}
