import { abortError, isAbortError } from "../lib/abort.ts";
import { createAssetStore, MIB } from "./asset-store.ts";
import { type DayRoom, type DayRoomsResult, prefetchDayRooms } from "./day-room-prefetch.ts";
import { fetchSceneAsset, waitFor } from "./scene-loading.ts";

export const SCENE_ASSET_CACHE_NAME = "marquil-scene-assets-v1-20260927";

const cancelled = () => abortError("Scene request cancelled");

/** What the download function reports, passed on unchanged; an answer from disk adds `fromCache`. */
export interface AssetProgress {
  url?: string;
  loaded: number;
  total: number;
  complete?: boolean;
  done?: boolean;
  cached?: boolean;
  fromCache?: boolean;
  lengthComputable?: boolean;
}

export interface AssetDownloadOptions {
  signal: AbortSignal;
  kind: "blob";
  onProgress: (progress: AssetProgress) => void;
  priority?: "low";
}

export interface SceneAssetCacheOptions {
  cacheStorage?: CacheStorage;
  storageManager?: Pick<StorageManager, "estimate">;
  cacheName?: string;
  maxBytes?: number;
  baseURL?: string;
  /** Replaces the rule of what may be kept on disk; a failing answer counts as no. */
  canPersistAsset?: (url: string) => boolean;
  fetchAsset?: (url: string, options: AssetDownloadOptions) => Promise<Blob>;
  storageTimeoutMs?: number;
  now?: () => number;
}

export interface AssetGetOptions {
  signal?: AbortSignal | null;
  kind?: "blob" | "json" | "arrayBuffer";
  onProgress?: (progress: AssetProgress) => void;
  /** "low" also waits until the bytes are on disk, unless `awaitPersistence` is false. */
  priority?: "low";
  awaitPersistence?: boolean;
}

interface Subscriber {
  resolve: (blob: Blob) => void;
  reject: (error: unknown) => void;
  onProgress?: (progress: AssetProgress) => void;
}

/** One running read that all callers of its URL share. */
interface Inflight {
  controller: AbortController;
  subscribers: Set<Subscriber>;
  finished: boolean;
  latest?: AssetProgress;
  priority?: "low";
  stored: Promise<void>;
}

export interface SceneAssetCache {
  get(url: string, options: AssetGetOptions & { kind: "blob" }): Promise<Blob>;
  get(url: string, options: AssetGetOptions & { kind: "json" }): Promise<unknown>;
  get(url: string, options?: AssetGetOptions & { kind?: "arrayBuffer" }): Promise<ArrayBuffer>;
  /** Drops the stored copy and the running download; waits for the disk no longer than its time-out. */
  invalidate(url: string): Promise<void>;
  /** Warms the day lighting of the first three rooms, one request after the other. */
  prefetchDayRooms(
    rooms: readonly DayRoom[],
    options?: { mobile?: boolean; signal?: AbortSignal },
  ): Promise<DayRoomsResult>;
  cancelPrefetch(): void;
  /** Ends the running download; a stored copy stays. */
  cancelRequest(url: string): void;
  cancelPending(): void;
  drainStorage(): Promise<void>;
  canPrefetch(): Promise<boolean>;
  isCached(url: string): boolean;
  getStats(): SceneAssetStats;
  dispose(): void;
}

export type SceneAssetStats = ReturnType<ReturnType<typeof createAssetStore>["stats"]> & {
  inflight: number;
  prefetching: boolean;
  networkRequests: number;
};

/**
 * Keeps immutable room files as the compressed bytes that came over the network, and lets
 * concurrent callers of one URL share one download. Decoded images and meshes are never held.
 */
export function createSceneAssetCache(options: SceneAssetCacheOptions = {}): SceneAssetCache {
  const baseURL = options.baseURL ?? globalThis.location?.href ?? "http://localhost/";
  const fetchAsset = options.fetchAsset ?? fetchSceneAsset;
  const store = createAssetStore({
    cacheStorage: options.cacheStorage ?? platformCaches(),
    storageManager: options.storageManager ?? globalThis.navigator?.storage,
    cacheName: options.cacheName ?? SCENE_ASSET_CACHE_NAME,
    maxBytes: options.maxBytes ?? 256 * MIB,
    mayPersist: options.canPersistAsset ?? ((url) => isStudyAsset(url, baseURL)),
    storageTimeoutMs: options.storageTimeoutMs ?? 2500,
    now: options.now ?? Date.now,
  });
  const inflight = new Map<string, Inflight>();
  let networkRequests = 0;
  let prefetch: AbortController | null = null;
  let disposed = false;

  const canonical = (url: string) => {
    const resolved = new URL(url, baseURL);
    resolved.hash = "";
    return resolved.href;
  };

  function publish(entry: Inflight, progress: AssetProgress): void {
    entry.latest = progress;
    for (const subscriber of [...entry.subscribers]) report(subscriber, progress);
  }

  function start(url: string, givenUrl: string, priority?: "low"): Inflight {
    const entry: Inflight = {
      controller: new AbortController(),
      subscribers: new Set(),
      finished: false,
      priority,
      stored: Promise.resolve(),
    };
    inflight.set(url, entry);
    const finish = (settle: (subscriber: Subscriber) => void) => {
      entry.finished = true;
      if (inflight.get(url) === entry) inflight.delete(url);
      for (const subscriber of [...entry.subscribers]) settle(subscriber);
    };
    Promise.resolve()
      .then(() => obtain(entry, url, givenUrl))
      .then(
        (blob) => finish((subscriber) => subscriber.resolve(blob)),
        (error) => finish((subscriber) => subscriber.reject(error)),
      );
    return entry;
  }

  async function obtain(entry: Inflight, url: string, givenUrl: string): Promise<Blob> {
    const { signal } = entry.controller;
    const check = () => {
      if (signal.aborted) throw cancelled();
    };
    const waiting = store.pendingWrite(url);
    if (waiting) entry.stored = waiting.done;
    const kept = waiting?.blob ?? (await store.read(url));
    check();
    if (kept) {
      const { size } = kept;
      publish(entry, { url: givenUrl, loaded: size, total: size, complete: true, fromCache: true });
      return kept;
    }
    const mark = store.markOf(url);
    networkRequests++;
    const blob = await fetchAsset(url, {
      signal,
      kind: "blob",
      onProgress: (progress) => publish(entry, progress),
      ...(entry.priority && { priority: entry.priority }),
    });
    check();
    entry.stored = store.write(url, blob, mark);
    return blob;
  }

  /** Waits for the shared read; leaving it as the last one ends the download. */
  function subscribe(
    entry: Inflight,
    url: string,
    { signal, onProgress }: AssetGetOptions,
  ): Promise<Blob> {
    return new Promise((resolve, reject) => {
      const leave = () => {
        entry.subscribers.delete(subscriber);
        signal?.removeEventListener("abort", cancel);
      };
      const cancel = () => {
        leave();
        reject(cancelled());
        if (entry.subscribers.size > 0 || entry.finished) return;
        if (inflight.get(url) === entry) inflight.delete(url);
        entry.controller.abort(cancelled());
      };
      const subscriber: Subscriber = {
        onProgress,
        resolve(blob) {
          leave();
          resolve(blob);
        },
        reject(error) {
          leave();
          reject(error);
        },
      };
      entry.subscribers.add(subscriber);
      signal?.addEventListener("abort", cancel, { once: true });
      if (entry.latest) report(subscriber, entry.latest);
    });
  }

  function retire(url: string): void {
    const entry = inflight.get(url);
    if (!entry) return;
    inflight.delete(url);
    entry.controller.abort(cancelled());
    for (const subscriber of [...entry.subscribers]) subscriber.reject(cancelled());
  }

  async function get(givenUrl: string, getOptions: AssetGetOptions = {}): Promise<unknown> {
    const { signal, kind = "arrayBuffer", priority, awaitPersistence = true } = getOptions;
    const check = () => {
      if (disposed || signal?.aborted) throw cancelled();
    };
    check();
    const url = canonical(givenUrl);
    const entry = inflight.get(url) ?? start(url, givenUrl, priority);
    const blob = await subscribe(entry, url, getOptions);
    const wait = <T>(operation: () => Promise<T>, label: string) =>
      waitFor(operation, { signal, label }).catch((error) => {
        throw isAbortError(error) ? cancelled() : error;
      });
    if (priority === "low" && awaitPersistence) await wait(() => entry.stored, "Scene persistence");
    check();
    if (kind === "blob") return blob;
    if (kind !== "json") return wait(() => blob.arrayBuffer(), "Scene bytes");
    const text = await wait(() => blob.text(), "Scene bytes");
    try {
      return JSON.parse(text);
    } catch (error) {
      await invalidate(givenUrl);
      throw error;
    }
  }

  async function invalidate(givenUrl: string): Promise<void> {
    const url = canonical(givenUrl);
    const gone = store.invalidate(url);
    retire(url);
    await gone;
  }

  const cache: SceneAssetCache = {
    get: get as SceneAssetCache["get"],
    invalidate,
    async prefetchDayRooms(rooms, { mobile = false, signal } = {}) {
      prefetch?.abort(cancelled());
      const own = new AbortController();
      prefetch = own;
      const cancel = () => own.abort(cancelled());
      if (disposed || signal?.aborted) cancel();
      signal?.addEventListener("abort", cancel, { once: true });
      try {
        return await prefetchDayRooms(cache, rooms, { mobile, signal: own.signal });
      } finally {
        signal?.removeEventListener("abort", cancel);
        if (prefetch === own) prefetch = null;
      }
    },
    cancelPrefetch: () => prefetch?.abort(cancelled()),
    cancelRequest: (url) => retire(canonical(url)),
    cancelPending: () => [...inflight.keys()].forEach(retire),
    drainStorage: store.drain,
    canPrefetch: store.canStore,
    isCached: (url) => store.has(canonical(url)),
    getStats: () => ({
      ...store.stats(),
      inflight: inflight.size,
      prefetching: prefetch !== null,
      networkRequests,
    }),
    dispose() {
      disposed = true;
      cache.cancelPrefetch();
      cache.cancelPending();
      store.dispose();
    },
  };
  return cache;
}

function report(subscriber: Subscriber, progress: AssetProgress): void {
  try {
    subscriber.onProgress?.(progress);
  } catch {
    // A listener's fault is no reason to lose the download.
  }
}

/** Sandboxed frames throw at the mere mention of the cache storage. */
function platformCaches(): CacheStorage | undefined {
  try {
    return globalThis.caches;
  } catch {
    return undefined;
  }
}

const STUDY_ASSET =
  /\/assets\/marquil-home\/studies\/[^/]+\/(?:mobile\/)?(?:scene\.glb|manifest\.json|[\w-]+\.webp)$/;

function isStudyAsset(url: string, baseURL: string): boolean {
  const { origin, pathname } = new URL(url);
  return origin === new URL(baseURL).origin && STUDY_ASSET.test(pathname);
}
