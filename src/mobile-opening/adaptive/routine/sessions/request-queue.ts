/** The one request that waits for its turn. Nobody else writes it, or since when it waits. */
import type { Director } from "../director-state.ts";
import type { SessionRequest } from "./session-records.ts";

/** How long an entry of the day schedule waits; seconds. */
const DELAY = 0.18;

export function enqueue(director: Director, next: SessionRequest): void {
  director.request = next;
  director.requestedAt = director.clock;
}

/** For the very next tick. */
export function enqueueAsDue(director: Director, next: SessionRequest): void {
  director.request = next;
  director.requestedAt = director.clock - DELAY;
}

/** The waiting request once its turn has come. */
export function dueRequest({ request, clock, requestedAt }: Director): SessionRequest | null {
  // Backdating leaves a rounding error, which must not hold a command back for a frame.
  return clock - requestedAt < DELAY - 1e-9 ? null : request;
}

export function clearQueue(director: Director): void {
  director.request = null;
}
