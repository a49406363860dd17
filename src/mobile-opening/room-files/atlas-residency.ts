import type { Texture } from "three";
import { abortError, isAbortError, throwIfAborted } from "../../lib/abort.ts";
import { yieldTask as yieldToInput, yieldToTimers } from "../../lib/yielding.ts";

/** Patches kept of one atlas; the oldest go first. */
const MAX_PATCHES = 96;

/** What an atlas texture carries as `userData.bakedSource`: nobody else uploads it or reads its image. */
export interface BakedTextureSource {
  readonly width: number;
  readonly height: number;
  readonly gpuResident: boolean;
  /** Size of the decoded image while one is open, else 0. */
  readonly cpuBytes: number;
  /** Grows whenever patches that were asked for have arrived, or must be asked for again. */
  readonly revision: number;
  /** RGBA bytes of the 3 × 3 texels around a texel, or null until a later revision, or for ever. */
  getPatch(x: number, y: number): Uint8ClampedArray | null;
}

export interface AtlasResidencyOptions {
  /** An image with a side beyond `maxSide` comes smaller. */
  decode: (blob: Blob, maxSide: number) => Promise<ImageBitmap>;
  /** A texture configured for an atlas, with the image as its source. */
  makeTexture: (image: ImageBitmap) => Texture;
  /** Uploads pixels and mipmaps: at once, or in the steps that it answers. */
  upload: (texture: Texture) => void | Iterable<void>;
  readPatch: (image: ImageBitmap, x: number, y: number) => Uint8ClampedArray;
  /** New patches have arrived. */
  onChange?: () => void;
  /** Both complete when heavy work may begin, which leaves pointer input in front. */
  beforeWork?: (signal?: AbortSignal) => Promise<void>;
  beforeUpload?: (signal?: AbortSignal) => Promise<void>;
  yieldTask?: () => Promise<void>;
}

export interface AtlasFailure {
  name: string;
  message: string;
}

export interface AtlasDiagnostics {
  activationFailure: { epoch: number; primary: AtlasFailure; rollback: AtlasFailure | null } | null;
  count: number;
  residentCount: number;
  busy: boolean;
  compressedBytes: number;
  decodedBytes: number;
  gpuBytesEstimate: number;
  released: boolean;
}

export interface AtlasResidency {
  /** An activation runs: the GPU may hold neither the old nor the new set whole. */
  readonly busy: boolean;
  readonly diagnostics: AtlasDiagnostics;
  /** Whether all textures can be drawn now. */
  ready(textures: Iterable<Texture>): boolean;
  /**
   * Makes exactly these textures resident, then calls `commit`, at once when they already are. After
   * a failure the set before is resident again.
   */
  activate(textures: Iterable<Texture>, commit: () => void): Promise<true>;
  /** Whether an activation still belongs to this stretch of GPU life; null for an unknown operation. */
  activationStatus(operation: unknown): "current" | "retired" | null;
  load(
    blob: Blob,
    signal?: AbortSignal,
    options?: { resident?: boolean; maxSide?: number },
  ): Promise<Texture>;
  /** Frees every GPU copy and retires all running work; the compressed images stay. */
  releaseGPU(): void;
  /** Uploads the active atlases again; false when another release came in between. */
  restore(): Promise<boolean>;
  dispose(): void;
}

interface AtlasRecord {
  /** Null once the owner has disposed the texture. */
  blob: Blob | null;
  maxSide: number;
  bitmap: ImageBitmap | null;
  texture: Texture;
  width: number;
  height: number;
  /** Wanted on the GPU. */
  active: boolean;
  uploaded: boolean;
  /** Some of it is there: it has storage, but can't be drawn. */
  uploading: boolean;
  /** Tells our own freeing of GPU storage from the owner's disposal, since both fire the same event. */
  evicting: boolean;
  dead: boolean;
  patches: Map<string, Uint8ClampedArray>;
  pending: Map<string, [x: number, y: number]>;
  reading: boolean;
  failed: boolean;
  revision: number;
}

const suspended = () => abortError("Atlas suspended");

/**
 * Keeps each atlas of a room as its compressed bytes, and only those in use on the GPU. A decoded
 * copy lives from decoding to upload, and never two at a time, because one queue runs all work.
 */
export function createAtlasResidency(options: AtlasResidencyOptions): AtlasResidency {
  const { decode, makeTexture, upload, readPatch, onChange } = options;
  const beforeWork = options.beforeWork ?? (async () => {});
  const beforeUpload = options.beforeUpload ?? (async () => {});
  const yieldTask = options.yieldTask ?? yieldToTimers;
  const records = new Set<AtlasRecord>();
  const activations = new WeakMap<object, number>();
  let queue: Promise<unknown> = Promise.resolve();
  let currentEpoch = 0;
  let released = false;
  let disposed = false;
  let busy = false;
  let activationFailure: AtlasDiagnostics["activationFailure"] = null;

  const isLive = (epoch: number) => epoch === currentEpoch && !released && !disposed;

  function enqueue<T>(job: () => Promise<T>): Promise<T> {
    const result = queue.then(job);
    queue = result.catch(() => {});
    return result;
  }

  async function openImage(record: AtlasRecord): Promise<ImageBitmap> {
    if (record.dead || !record.blob) throw abortError("Atlas disposed");
    const image = await decode(record.blob, record.maxSide);
    if (record.dead || disposed) {
      image.close();
      throw abortError("Atlas disposed");
    }
    record.bitmap = image;
    return image;
  }

  /** Input has its turn between two steps; `check` then tells whether the atlas is still wanted. */
  async function uploadPixels(record: AtlasRecord, check: () => boolean): Promise<void> {
    record.texture.needsUpdate = true;
    record.uploading = true;
    try {
      for (const _ of upload(record.texture) ?? []) {
        await yieldToInput();
        if (!check()) return;
      }
      record.uploaded = true;
    } finally {
      if (!record.uploaded) evict(record);
      record.uploading = false;
    }
  }

  function evict(record: AtlasRecord): void {
    if (record.uploaded || record.uploading) {
      record.evicting = true;
      record.texture.dispose();
      record.evicting = false;
      record.uploaded = false;
    }
    closeImage(record);
  }

  function createRecord(
    blob: Blob,
    maxSide: number,
    image: ImageBitmap,
    active: boolean,
  ): AtlasRecord {
    const record: AtlasRecord = {
      blob,
      maxSide,
      bitmap: image,
      texture: makeTexture(image),
      width: image.width,
      height: image.height,
      active,
      uploaded: false,
      uploading: false,
      evicting: false,
      dead: false,
      patches: new Map(),
      pending: new Map(),
      reading: false,
      failed: false,
      revision: 0,
    };
    const { texture } = record;
    texture.userData.bakedSource = describeSource(record, (x, y) => requestPatch(record, x, y));
    texture.onUpdate = () => {
      if (texture.source.dataReady) closeImage(record);
    };
    texture.addEventListener("dispose", () => {
      if (!record.evicting) retire(record);
    });
    return record;
  }

  function retire(record: AtlasRecord): void {
    record.dead = true;
    record.uploaded = false;
    record.blob = null;
    records.delete(record);
    closeImage(record);
    record.pending.clear();
    record.patches.clear();
  }

  function load(
    blob: Blob,
    signal?: AbortSignal,
    { resident = true, maxSide = Number.POSITIVE_INFINITY } = {},
  ): Promise<Texture> {
    const epoch = currentEpoch;
    const check = () => {
      throwIfAborted(signal);
      if (!isLive(epoch)) throw suspended();
      return true;
    };
    return enqueue(async () => {
      await beforeWork(signal);
      check();
      const image = await decode(blob, maxSide);
      let record: AtlasRecord | undefined;
      try {
        if (disposed) throw abortError("Atlas disposed");
        check();
        record = createRecord(blob, maxSide, image, resident);
        await beforeWork(signal);
        check();
        records.add(record);
        if (resident) await uploadPixels(record, check);
        return record.texture;
      } catch (error) {
        record?.texture.dispose();
        throw error;
      } finally {
        image.close();
        if (record) record.bitmap = null;
      }
    });
  }

  /** Uploads an atlas again from its compressed bytes; ends silently when the work is out of date. */
  async function populate(record: AtlasRecord, epoch: number): Promise<void> {
    const stale = () => !isLive(epoch) || record.dead;
    try {
      await beforeUpload();
      if (stale()) return;
      const image = await openImage(record);
      if (stale()) return;
      await beforeUpload();
      if (stale()) return;
      record.texture.image = image;
      await uploadPixels(record, () => !stale());
    } finally {
      closeImage(record);
    }
  }

  /** Frees what leaves before anything new is uploaded. */
  function select(selection: AtlasRecord[]): void {
    for (const record of records) {
      record.active = selection.includes(record);
      if (!record.active) evict(record);
    }
  }

  function ready(textures: Iterable<Texture>): boolean {
    if (busy || released || disposed) return false;
    const uploaded = new Set([...records].filter((one) => one.uploaded).map((one) => one.texture));
    return [...textures].every((texture) => uploaded.has(texture));
  }

  function activate(textures: Iterable<Texture>, commit: () => void): Promise<true> {
    const wanted = new Set(textures);
    if (ready(wanted)) {
      return new Promise((resolve) => {
        commit();
        resolve(true);
      });
    }
    const epoch = currentEpoch;
    const selection = [...records].filter((record) => wanted.has(record.texture));
    const check = () => {
      const whole = selection.length === wanted.size && selection.every((record) => !record.dead);
      if (!isLive(epoch) || !whole) throw suspended();
    };
    const operation = enqueue(() => exchange(selection, epoch, check, commit));
    activations.set(operation, epoch);
    return operation;
  }

  async function exchange(
    selection: AtlasRecord[],
    epoch: number,
    check: () => void,
    commit: () => void,
  ): Promise<true> {
    check();
    activationFailure = null;
    const previous = [...records].filter((record) => record.active);
    busy = true;
    try {
      select(selection);
      for (const record of selection) {
        check();
        if (record.uploaded) continue;
        await yieldTask();
        await populate(record, epoch);
      }
      check();
      commit();
      return true;
    } catch (error) {
      const rollback = await rollBack(previous, epoch);
      if (isLive(epoch)) activationFailure = { epoch, primary: describeFailure(error), rollback };
      throw error;
    } finally {
      busy = false;
    }
  }

  async function rollBack(previous: AtlasRecord[], epoch: number): Promise<AtlasFailure | null> {
    const alive = previous.filter((record) => !record.dead);
    select(alive);
    try {
      for (const record of alive) {
        if (isLive(epoch) && !record.uploaded) await populate(record, epoch);
      }
      return null;
    } catch (error) {
      return describeFailure(error);
    }
  }

  function restore(): Promise<boolean> {
    const epoch = currentEpoch;
    released = false;
    return enqueue(async () => {
      for (const record of [...records]) {
        if (!isLive(epoch)) break;
        await yieldTask();
        if (record.dead || !record.active || record.uploaded) continue;
        await populate(record, epoch).catch((error) => {
          if (isLive(epoch) && !record.dead) throw error;
        });
      }
      return isLive(epoch);
    });
  }

  function requestPatch(record: AtlasRecord, x: number, y: number): Uint8ClampedArray | null {
    if (record.dead || record.failed) return null;
    const key = `${x}:${y}`;
    const known = record.patches.get(key);
    if (known) return known;
    record.pending.set(key, [x, y]);
    if (record.reading || released) return null;
    record.reading = true;
    const epoch = currentEpoch;
    enqueue(() => readPatches(record, epoch))
      .catch((error) => {
        if (isLive(epoch) && !record.dead && !isAbortError(error)) record.failed = true;
      })
      .finally(() => {
        record.reading = false;
        // A release has ended the read, and nobody asks again before the next revision.
        if (epoch !== currentEpoch && record.pending.size > 0) record.revision++;
      });
    return null;
  }

  /** One decode serves everything that was asked for until it starts. */
  async function readPatches(record: AtlasRecord, epoch: number): Promise<void> {
    const stale = () => !isLive(epoch) || record.dead;
    await yieldTask();
    await beforeWork();
    if (stale()) return;
    try {
      const image = record.bitmap ?? (await openImage(record));
      if (stale()) return;
      for (const [key, [x, y]] of record.pending) record.patches.set(key, readPatch(image, x, y));
      record.pending.clear();
      for (const key of record.patches.keys()) {
        if (record.patches.size <= MAX_PATCHES) break;
        record.patches.delete(key);
      }
      record.revision++;
      onChange?.();
    } finally {
      closeImage(record);
    }
  }

  return {
    get busy() {
      return busy;
    },
    get diagnostics() {
      return { ...measure([...records]), activationFailure, busy, released };
    },
    ready,
    activate,
    activationStatus(operation) {
      const epoch = operation instanceof Object ? activations.get(operation) : undefined;
      if (epoch === undefined) return null;
      return isLive(epoch) ? "current" : "retired";
    },
    load,
    releaseGPU() {
      released = true;
      currentEpoch++;
      activationFailure = null;
      for (const record of records) evict(record);
    },
    restore,
    dispose() {
      disposed = true;
      currentEpoch++;
      activationFailure = null;
      for (const { texture } of [...records]) texture.dispose();
    },
  };
}

function closeImage(record: AtlasRecord): void {
  record.bitmap?.close();
  record.bitmap = null;
}

function describeSource(
  record: AtlasRecord,
  getPatch: BakedTextureSource["getPatch"],
): BakedTextureSource {
  return {
    width: record.width,
    height: record.height,
    get gpuResident() {
      return record.uploaded;
    },
    get cpuBytes() {
      return decodedBytes(record);
    },
    get revision() {
      return record.revision;
    },
    getPatch,
  };
}

const decodedBytes = ({ bitmap, width, height }: AtlasRecord) => (bitmap ? width * height * 4 : 0);

function measure(records: AtlasRecord[]) {
  const sum = (bytes: (record: AtlasRecord) => number) =>
    records.reduce((total, record) => total + bytes(record), 0);
  const gpuBytes = ({ uploaded, width, height, texture }: AtlasRecord) =>
    uploaded ? width * height * 4 * (texture.generateMipmaps ? 4 / 3 : 1) : 0;
  return {
    count: records.length,
    residentCount: records.filter(({ uploaded }) => uploaded).length,
    compressedBytes: sum(({ blob }) => blob?.size ?? 0),
    decodedBytes: sum(decodedBytes),
    gpuBytesEstimate: Math.ceil(sum(gpuBytes)),
  };
}

function describeFailure(error: unknown): AtlasFailure {
  try {
    const { name, message } = Object(error) as { name?: unknown; message?: unknown };
    return {
      name: (typeof name === "string" ? name : typeof error).slice(0, 80),
      message: (typeof message === "string" ? message : String(error)).slice(0, 240),
    };
  } catch {
    return { name: "unreadable", message: "Failure diagnostic unavailable" };
  }
}
