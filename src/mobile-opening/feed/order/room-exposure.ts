import type { RoomEntry } from "../plaza-rooms.ts";
import { RECOMMENDATION_POLICY } from "./room-recommendations.ts";

export type ExposureClock = {
  setTimeout: (callback: () => void, ms: number) => number;
  clearTimeout: (timer: number) => void;
};

export type RoomExposureOptions = {
  getRoom: () => RoomEntry | null | undefined;
  /** Whether that room is really being looked at. */
  isEligible: () => boolean;
  record: (room: RoomEntry) => void;
  clock?: ExposureClock;
  delay?: number;
};

/**
 * Counts a room once it has been looked at without interruption, and not again until another room
 * was shown. The owner calls `refresh` whenever one of the answers above may have changed.
 */
export function createRoomExposure({
  getRoom,
  isEligible,
  record,
  clock = globalThis as unknown as ExposureClock,
  delay = RECOMMENDATION_POLICY.dwellMs,
}: RoomExposureOptions) {
  let waiting: { id: string; timer: number } | null = null;
  let recordedId: string | null = null;
  let disposed = false;

  function stop(): void {
    if (waiting) clock.clearTimeout(waiting.timer);
    waiting = null;
  }

  function refresh(): void {
    if (disposed) return;
    const room = getRoom();
    if (room?.id !== recordedId) recordedId = null;
    const due = room?.id && room.id !== recordedId && isEligible();
    if (due && waiting?.id === room.id) return;
    stop();
    if (!due) return;
    waiting = { id: room.id, timer: clock.setTimeout(() => finish(room), delay) };
  }

  function finish(room: RoomEntry): void {
    waiting = null;
    if (disposed || getRoom()?.id !== room.id || !isEligible()) return;
    record(room);
    recordedId = room.id;
  }

  return {
    refresh,
    /** The shown room may count again. */
    reset(): void {
      stop();
      recordedId = null;
    },
    dispose(): void {
      stop();
      disposed = true;
    },
  };
}
