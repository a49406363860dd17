import { abortError } from "../../../lib/abort.ts";

export type RoomRevealResult<T = unknown> =
  | { status: "prepared"; value: T; reason?: undefined }
  | { status: "degraded"; reason: string }
  /** Made by the caller: the room shows without some of its actors. */
  | { status: "partial"; reason: string; roomReady?: true };

export interface RoomRevealOptions<T> {
  signal?: AbortSignal | null;
  /** Whether the room, its load and its renderer are still the ones this reveal is for. */
  current(): boolean;
  /** `signal` fires when the reveal no longer wants the answer. */
  prepare(signal: AbortSignal): Promise<T> | T;
  /** Called once with the reason of a degraded result, before the preparation is cancelled. */
  retire?(reason: string): void;
  timeoutMs?: number;
  setTimer?: (run: () => void, ms: number) => unknown;
  clearTimer?: (timer: never) => void;
}

/** A safety cutoff, no target: passing it degrades the room instead of hiding it for ever. */
const ROOM_REVEAL_TIMEOUT_MS = 45_000;

/**
 * Prepares a room's actors under the loading cover. A failure or the cutoff gives a degraded result
 * and retires the preparation; losing the owner throws its cancellation.
 */
export async function prepareRoomReveal<T>({
  signal,
  current,
  prepare,
  retire,
  timeoutMs = ROOM_REVEAL_TIMEOUT_MS,
  setTimer = setTimeout,
  clearTimer = clearTimeout as (timer: never) => void,
}: RoomRevealOptions<T>): Promise<RoomRevealResult<T>> {
  const ownerLost = () => signal?.aborted || !current();
  const cancellation = () =>
    signal?.aborted ? (signal.reason ?? abortError()) : abortError("Room reveal owner changed");
  const checkOwner = () => {
    if (ownerLost()) throw cancellation();
  };
  checkOwner();

  const preparation = new AbortController();
  let timer: unknown;
  let onAbort = () => {};
  const aborted = new Promise<never>((_, reject) => {
    onAbort = () => {
      preparation.abort(cancellation());
      reject(cancellation());
    };
  });
  signal?.addEventListener("abort", onAbort, { once: true });
  const cutoff = new Promise<RoomRevealResult<T>>((resolve) => {
    const expire = () => resolve({ status: "degraded", reason: "timeout" });
    timer = setTimer(expire, Math.max(1, timeoutMs));
  });
  const run = async (): Promise<RoomRevealResult<T>> => {
    await null;
    checkOwner();
    try {
      return { status: "prepared", value: await prepare(preparation.signal) };
    } catch (error) {
      if (ownerLost()) throw cancellation();
      const message = (error as { message?: string } | null)?.message;
      return { status: "degraded", reason: message || "preparation-failed" };
    }
  };

  try {
    const result = await Promise.race([run(), cutoff, aborted]);
    checkOwner();
    if (result.status === "degraded") {
      retire?.(result.reason);
      preparation.abort(abortError("Room reveal preparation retired"));
    }
    return result;
  } catch (error) {
    preparation.abort(error);
    throw error;
  } finally {
    clearTimer(timer as never);
    signal?.removeEventListener("abort", onAbort);
  }
}
