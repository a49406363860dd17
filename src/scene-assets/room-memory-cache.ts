import { MIB } from "../lib/bytes.ts";
import { wholeBytes } from "./memory-bytes.ts";

export interface RoomMemoryCacheOptions {
  /** Bound of all that the room viewer owns. */
  maxOwnedBytes?: number;
  headroomBytes?: number;
  maxInactive?: number;
  /** Rooms that load within this time are not worth keeping. */
  fastLoadMs?: number;
  heapPressureBytes?: number;
  /** The script heap in use, where the platform tells. */
  heapSample?: () => number | undefined;
  onDisposeError?: (error: unknown, key: unknown) => void;
}

export interface RoomMemoryEntry<V> {
  /** The room's identity. */
  key: unknown;
  value: V;
  bytes: number;
  dispose: (value: V) => void;
}

/** What the cache answers with; its `dispose` frees the room once, whoever calls it. */
export interface KeptRoom<V> {
  readonly key: unknown;
  readonly value: V;
  readonly bytes: number;
  dispose(): void;
}

export interface MemoryReservation {
  readonly bytes: number;
  release(): void;
}

function platformHeap(): number | undefined {
  const { memory } = globalThis.performance as { memory?: { usedJSHeapSize?: number } };
  return memory?.usedJSHeapSize;
}

/**
 * Keeps a few rooms that were left and had been slow to load, within one budget for everything that
 * the room viewer owns. Rooms on screen and reservations are never freed here.
 */
export function createRoomMemoryCache<V>(options: RoomMemoryCacheOptions = {}) {
  const maxOwnedBytes = wholeBytes(options.maxOwnedBytes ?? 512 * MIB, "maxOwnedBytes");
  const headroomBytes = wholeBytes(options.headroomBytes ?? 96 * MIB, "headroomBytes");
  const maxInactive = wholeBytes(options.maxInactive ?? 2, "maxInactive");
  const fastLoadMs = wholeBytes(options.fastLoadMs ?? 1000, "fastLoadMs");
  const pressureBytes = wholeBytes(options.heapPressureBytes ?? 512 * MIB, "heapPressureBytes");
  const { heapSample = platformHeap, onDisposeError } = options;
  if (headroomBytes > maxOwnedBytes) {
    throw new RangeError("headroomBytes exceeds maxOwnedBytes");
  }
  /** Oldest first. */
  const inactive = new Map<unknown, KeptRoom<V>>();
  const reservations = new Set<{ bytes: number }>();
  /** The one record of each room, found by the loader's entry and by itself. */
  const kept = new WeakMap<object, KeptRoom<V>>();
  const freed = new WeakSet<KeptRoom<V>>();
  let activeBytes = 0;
  let lastLoadMs: number | null = null;
  let retains = false;

  const sum = (entries: Iterable<{ bytes: number }>) =>
    [...entries].reduce((total, { bytes }) => total + bytes, 0);
  const fixedBytes = () => activeBytes + sum(reservations) + headroomBytes;
  const ownedBytes = () => fixedBytes() + sum(inactive.values());

  function isUnderPressure(): boolean {
    try {
      const heap = heapSample();
      return Number.isFinite(heap) && heap! >= pressureBytes;
    } catch {
      return false;
    }
  }

  function clear(): void {
    for (const room of [...inactive.values()]) room.dispose();
  }

  /** Frees the oldest rooms until the limits hold; false when even that is not enough. */
  function enforce(extraBytes = 0): boolean {
    if (isUnderPressure()) clear();
    for (const room of [...inactive.values()]) {
      if (inactive.size <= maxInactive && ownedBytes() + extraBytes <= maxOwnedBytes) break;
      room.dispose();
    }
    return ownedBytes() + extraBytes <= maxOwnedBytes;
  }

  function admit(entry: RoomMemoryEntry<V> | KeptRoom<V>): KeptRoom<V> {
    if (!(entry instanceof Object)) throw new TypeError("A room entry is required");
    const known = kept.get(entry);
    if (known) return known;
    const { key, value, dispose } = entry as RoomMemoryEntry<V>;
    if (key === null || key === undefined) throw new TypeError("A room key is required");
    if (typeof dispose !== "function") throw new TypeError("A room disposer is required");
    const room: KeptRoom<V> = {
      key,
      value,
      bytes: wholeBytes(entry.bytes, "entry.bytes"),
      dispose() {
        if (freed.has(room)) return;
        freed.add(room);
        if (inactive.get(key) === room) inactive.delete(key);
        try {
          dispose(value);
        } catch (error) {
          reportDisposal(error, key);
        }
      },
    };
    kept.set(entry, room);
    kept.set(room, room);
    return room;
  }

  /** Nothing may keep the other rooms from being freed. */
  function reportDisposal(error: unknown, key: unknown): void {
    try {
      onDisposeError?.(error, key);
    } catch {
      // The report itself failed.
    }
  }

  return {
    /** Notes how long the last load took; answers whether rooms are kept from now on. */
    observeLoad(milliseconds: number): boolean {
      if (!Number.isFinite(milliseconds) || milliseconds < 0) return retains;
      lastLoadMs = milliseconds;
      retains = milliseconds > fastLoadMs;
      if (!retains) clear();
      enforce();
      return retains;
    },
    /** What the room on screen owns; false when it leaves the budget exceeded. */
    setActiveBytes(bytes: number): boolean {
      activeBytes = wholeBytes(bytes, "activeBytes");
      return enforce();
    },
    /** Ask before decoding; null means that the bytes don't fit. */
    reserve(size: number): MemoryReservation | null {
      const bytes = wholeBytes(size, "reservation bytes");
      if (!enforce(bytes)) return null;
      const reservation = {
        bytes,
        release() {
          reservations.delete(reservation);
        },
      };
      reservations.add(reservation);
      return reservation;
    },
    /** Takes over a room that is no longer shown; false when it was freed instead. */
    release(entry: RoomMemoryEntry<V> | KeptRoom<V>): boolean {
      const room = admit(entry);
      if (freed.has(room)) return false;
      if (inactive.get(room.key) === room) return true;
      inactive.get(room.key)?.dispose();
      const fits = fixedBytes() + room.bytes <= maxOwnedBytes;
      if (!retains || !fits || maxInactive === 0 || isUnderPressure()) {
        room.dispose();
        return false;
      }
      inactive.set(room.key, room);
      enforce();
      return inactive.get(room.key) === room;
    },
    /** Hands a kept room back; the caller owns it again. */
    take(key: unknown): KeptRoom<V> | null {
      enforce();
      const room = inactive.get(key) ?? null;
      inactive.delete(key);
      return room;
    },
    clear,
    trim: () => enforce(),
    snapshot: () => ({
      activeBytes,
      inactiveBytes: sum(inactive.values()),
      reservedBytes: sum(reservations),
      headroomBytes,
      ownedBytes: ownedBytes(),
      maxOwnedBytes,
      availableBytes: Math.max(0, maxOwnedBytes - ownedBytes()),
      inactiveCount: inactive.size,
      retentionEnabled: retains,
      lastLoadMs,
      underPressure: isUnderPressure(),
      keys: [...inactive.keys()],
    }),
  };
}
