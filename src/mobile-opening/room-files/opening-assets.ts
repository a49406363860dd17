import { abortError } from "../../lib/abort.ts";
import { MIB } from "../../lib/bytes.ts";
import { modelDigest } from "../../lib/model-digest.ts";
import {
  type AssetContent,
  contentBlob,
  contentBytes,
  contentSize,
} from "../../scene-assets/asset-store.ts";
import {
  deduplicateBakedGlb,
  readBakedRoomObjects,
} from "../../scene-assets/baked-room-integrity.ts";
import {
  type AssetDownloadOptions,
  type AssetProgress,
  createSceneAssetCache,
  type SceneAssetCacheOptions,
  type SceneAssetStats,
} from "../../scene-assets/scene-asset-cache.ts";
import {
  checkAborted,
  type ReadProgress,
  type ResourceReadOptions,
  readResource,
} from "../reads/share-client.ts";
import { MAX_PLAN_BYTES } from "./action-plan-descriptor.ts";
import { bakedAssetRevision } from "./baked-revisions.ts";
import { damagedFiles, isWholeFile } from "./damaged-files.ts";
import type { BakedRoomManifest, TextureBindings } from "./room-manifest.ts";
import type { SceneResult } from "./scene-result.ts";
import { createSidecarReadCoalescer, type ReadResource } from "./sidecar-reads.ts";

const PLAN_PATH = /^\.derived\/actions\/v1\/([0-9a-f]{64})\/furniture_action_plan\.json$/;

/** Models and atlas images of a trusted revision: their bytes never change. */
export function isImmutableOpeningAsset(url: string): boolean {
  return bakedAssetRevision(url) !== null && /\.(?:glb|webp|png|jpe?g)$/.test(url);
}

/** The digest that a furniture action plan's own path names, or null for any other URL. */
function actionPlanDigest(url: string): string | null {
  const [file = "", query, ...more] = url.split("?");
  const root = bakedAssetRevision(file);
  if (!root || more.length > 0 || url.includes("#")) return null;
  const parameters = [...new URLSearchParams(query)];
  const [name, version] = parameters[0] ?? [];
  const versioned = parameters.length === 1 && name === "versionId" && version;
  if (parameters.length > 0 && !versioned) return null;
  return PLAN_PATH.exec(new URL(file).href.slice(root.length))?.[1] ?? null;
}

export function isImmutableOpeningActionPlanAsset(url: string): boolean {
  return actionPlanDigest(url) !== null;
}

const cacheableOpeningAsset = (url: string) =>
  isImmutableOpeningAsset(url) || isImmutableOpeningActionPlanAsset(url);

export interface OpeningAssetReaderOptions
  extends Pick<
    SceneAssetCacheOptions,
    "cacheStorage" | "storageManager" | "baseURL" | "storageTimeoutMs" | "writeDelayMs" | "now"
  > {
  read?: ReadResource;
  /** Room for compressed files that stay at hand even when the disk is slow; at most 48 MiB. */
  maxMemoryBytes?: number;
}

export interface OpeningAssetProgress extends ReadProgress {
  fromCache?: boolean;
}

export type OpeningReadOptions = Omit<ResourceReadOptions, "onProgress"> & {
  onProgress?: (progress: OpeningAssetProgress) => void;
};

export interface OpeningAssetReader {
  /** Immutable files come from memory, disk or one shared download; all else is read anew. */
  read(url: string, options: OpeningReadOptions & { type: "blob" }): Promise<Blob>;
  read(url: string, options: OpeningReadOptions & { type: "arrayBuffer" }): Promise<ArrayBuffer>;
  read(url: string, options?: OpeningReadOptions): Promise<unknown>;
  /**
   * The bytes for the model's parser; the given ones, and what is stored, stay as downloaded. Given
   * a download that still runs, it reads the room's furniture document beside it.
   */
  prepareModel(
    bytes: ArrayBuffer | Promise<ArrayBuffer>,
    metadata: BakedRoomManifest | undefined,
    bindings: TextureBindings | undefined,
    result: SceneResult,
    options?: { signal?: AbortSignal },
  ): Promise<ArrayBuffer>;
  /** Drops a file that proved unusable, so that the next read downloads it again. */
  invalidate(url: string): Promise<void>;
  canPrefetch(): Promise<boolean>;
  isCached(url: string): boolean;
  diagnostics(): OpeningAssetDiagnostics;
  dispose(): void;
}

export type OpeningAssetDiagnostics = SceneAssetStats & {
  memoryBytes: number;
  memoryLimit: number;
  memoryHits: number;
  sidecars: { started: number; shared: number; inflight: number };
};

/** The one way to a room's public files. Downloads that fail or are aborted leave nothing behind. */
export function createOpeningAssetReader({
  read: readDirectly = readResource,
  maxMemoryBytes = 32 * MIB,
  ...storeOptions
}: OpeningAssetReaderOptions = {}): OpeningAssetReader {
  const memory = createFileMemory(Math.max(0, Math.min(48 * MIB, Number(maxMemoryBytes) || 0)));
  const sidecars = createSidecarReadCoalescer(readDirectly);
  const store = createSceneAssetCache({
    ...storeOptions,
    cacheName: "marquil-opening-public-assets-v1",
    maxBytes: 128 * MIB,
    canPersistAsset: cacheableOpeningAsset,
    fetchAsset: (url, options) => download(readDirectly, url, options),
  });
  // Opens the store ahead of the first room, which would have to wait for it.
  void store.canPrefetch();
  // The last page may have been left before the disk had deleted them.
  for (const url of damagedFiles.all()) void store.invalidate(url);
  let disposed = false;

  async function read(url: string, options: OpeningReadOptions = {}): Promise<unknown> {
    if (disposed) throw abortError("Scene reader disposed");
    const { type = "json", business } = options;
    const cacheable = !business && cacheableOpeningAsset(url);
    if (cacheable && (type === "blob" || type === "arrayBuffer")) return readKept(url, options);
    if (business || cacheable || type === "blob") return readDirectly(url, options);
    return sidecars.readSidecar(url, options);
  }

  async function readKept(url: string, options: OpeningReadOptions): Promise<Blob | ArrayBuffer> {
    const { signal, type, onProgress, priority } = options;
    checkAborted(signal);
    let content = memory.take(url);
    if (content) {
      const size = contentSize(content);
      const whole = { lengthComputable: true, done: true, fromCache: true };
      onProgress?.({ loaded: size, total: size, ...whole });
    } else {
      content = await store.get(url, {
        signal,
        kind: "content",
        priority,
        awaitPersistence: memory.limit === 0,
        onProgress: onProgress && ((progress) => onProgress(readProgress(progress))),
      });
      if (await isDamaged(url, content)) await invalidate(url);
      else if (!disposed) memory.keep(url, content);
      checkAborted(signal);
    }
    if (type === "blob") return contentBlob(content);
    const bytes = await contentBytes(content);
    checkAborted(signal);
    return bytes;
  }

  async function invalidate(url: string): Promise<void> {
    damagedFiles.add(url);
    memory.drop(url);
    await store.invalidate(url);
  }

  return {
    read: read as OpeningAssetReader["read"],
    async prepareModel(bytes, metadata, bindings, result, { signal } = {}) {
      const read = sidecars.readSidecar;
      const [model, objects] = await Promise.all([
        bytes,
        readBakedRoomObjects(metadata, bindings, result, read, { signal }),
      ]);
      checkAborted(signal);
      return deduplicateBakedGlb(model, objects);
    },
    invalidate,
    async canPrefetch() {
      if (disposed) return false;
      const storable = store.canPrefetch();
      return memory.limit > 0 || storable;
    },
    isCached: (url) => memory.has(url) || store.isCached(url),
    diagnostics() {
      const stats = store.getStats();
      return {
        ...stats,
        capacityBytes: stats.storageAvailable ? stats.capacityBytes : memory.limit,
        memoryBytes: memory.bytes,
        memoryLimit: memory.limit,
        memoryHits: memory.hits,
        sidecars: sidecars.diagnostics(),
      };
    },
    dispose() {
      disposed = true;
      memory.clear();
      store.dispose();
    },
  };
}

const isModel = (url: string) => url.endsWith(".glb");

/** Such a file is still handed to its reader, who knows what to tell the visitor. */
const isDamaged = async (url: string, content: AssetContent) =>
  isImmutableOpeningAsset(url) && !(await isWholeFile(isModel(url) ? "model" : "image", content));

const readProgress = (progress: AssetProgress): OpeningAssetProgress => ({
  ...progress,
  lengthComputable: progress.total > 0,
  done: Boolean(progress.done || progress.complete || progress.cached),
});

/** What the store fetches. An action plan is only accepted with the digest that its path promises. */
async function download(
  read: ReadResource,
  url: string,
  { signal, priority, onProgress }: AssetDownloadOptions,
): Promise<AssetContent> {
  const digest = actionPlanDigest(url);
  if (digest) return downloadPlan(read, url, digest, { signal, priority, onProgress });
  // A model goes straight to its parser; making a blob of it first costs a phone many milliseconds.
  const type = isModel(url) ? "arrayBuffer" : "blob";
  const pastCache = damagedFiles.has(url);
  const content = await read(url, { type, signal, priority, pastCache, onProgress });
  if (pastCache) damagedFiles.delete(url);
  return content as AssetContent;
}

async function downloadPlan(
  read: ReadResource,
  url: string,
  digest: string,
  { signal, priority, onProgress }: Omit<AssetDownloadOptions, "kind">,
): Promise<AssetContent> {
  const bytes = (await read(url, {
    type: "arrayBuffer",
    signal,
    priority,
    exactUrl: true,
    onProgress(progress) {
      if (Math.max(progress.loaded, progress.total) > MAX_PLAN_BYTES) {
        throw new Error("Action prefetch byte budget exceeded");
      }
      onProgress(progress);
    },
  })) as ArrayBuffer;
  if (bytes.byteLength > MAX_PLAN_BYTES || (await modelDigest(bytes)) !== digest) {
    throw new Error("Action prefetch identity mismatch");
  }
  checkAborted(signal);
  return bytes;
}

/** Compressed files in memory, the least recently used first. */
function createFileMemory(limit: number) {
  const files = new Map<string, AssetContent>();
  let bytes = 0;
  let hits = 0;
  const drop = (url: string) => {
    const content = files.get(url);
    if (content) bytes -= contentSize(content);
    files.delete(url);
  };
  return {
    limit,
    get bytes() {
      return bytes;
    },
    get hits() {
      return hits;
    },
    has: (url: string) => files.has(url),
    drop,
    take(url: string): AssetContent | undefined {
      const content = files.get(url);
      if (!content) return undefined;
      hits++;
      files.delete(url);
      files.set(url, content);
      return content;
    },
    keep(url: string, content: AssetContent): void {
      const size = contentSize(content);
      if (size === 0 || size > limit) return;
      drop(url);
      for (const oldest of files.keys()) {
        if (bytes + size <= limit) break;
        drop(oldest);
      }
      files.set(url, content);
      bytes += size;
    },
    clear(): void {
      files.clear();
      bytes = 0;
    },
  };
}

/** The document's one reader. */
export const openingAssets: OpeningAssetReader = createOpeningAssetReader();
