import { isFailedLoadState } from "../../lib/load-state.ts";
import { safeStorage } from "../../lib/storage.ts";

/** The clock of the start-up: milliseconds since its overlay was mounted. The stylesheet uses it too. */
export const STARTUP_TIMING = Object.freeze({
  /** The film begins to open into the landing photograph, and ends. */
  unfold: 3825,
  unfoldEnd: 4550,
  film: 4550,
  dim: 4160,
  photo: 4510,
  photoSettled: 4770,
  /** From here the overlay may end, or ask for a sign-in. */
  entrance: 4670,
  /** Nothing keeps the page covered for longer. */
  deadline: 8670,
  /** For callers outside the opening page. */
  loginDeadline: 25_000,
  fade: 280,
});

/** The film's first picture, which the overlay shows beneath it. */
export const FILM_STILL = "mobile-opening/motion/tolvane-entry-v38-poster.webp";

/** Keys of what one browser tab remembers. */
export const SEEN_KEY = "dravenly-startup-v1";
export const GUEST_CHOICE_KEY = "tolvane-startup-guest-choice-v1";
const GUEST_RETURN_KEY = "tolvane.startup-guest-return.v1";
const CANCELLED_SHARE = "cancelled-private-share";

export type StartupExit =
  | "ready"
  | "animated"
  | "failed"
  | "timeout"
  | "reduced-motion"
  | "skipped"
  | "login"
  | "login-unavailable"
  | "guest";

/** The two ways in that `marquil:startup-enter` tells of. */
export const isEntryReason = (reason: unknown): reason is "guest" | "authenticated" =>
  reason === "guest" || reason === "authenticated";

export interface StartupMoment {
  elapsed: number;
  /** `data-load-state` of the room's viewport. */
  state: string | null | undefined;
  /** The visitor prefers reduced motion, or has seen the film. */
  reducedMotion?: boolean;
  skip?: boolean;
}

/** Why the overlay ends now, or undefined while it stays. Never asked while a sign-in is due. */
export function startupDecision({
  elapsed,
  state,
  reducedMotion = false,
  skip = false,
}: StartupMoment): StartupExit | undefined {
  if (skip) return "skipped";
  if (reducedMotion) return state === "ready" ? "ready" : "reduced-motion";
  if (elapsed >= STARTUP_TIMING.deadline) return "timeout";
  if (elapsed < STARTUP_TIMING.entrance) return undefined;
  if (isFailedLoadState(state)) return "failed";
  return state === "ready" ? "ready" : "animated";
}

type TabScope = { readonly sessionStorage: Storage };

/**
 * Tells the tab's next start-up that the visitor turned back from signing in for a private room, so
 * that it doesn't ask again. A hint for the way, never a sign of who the visitor is.
 */
export function markStartupGuestReturn(port: TabScope = globalThis): void {
  safeStorage(() => port.sessionStorage).set(GUEST_RETURN_KEY, CANCELLED_SHARE);
}

/** Whether the hint is there; it is good for one answer. */
export function consumeStartupGuestReturn(port: TabScope = globalThis): boolean {
  const storage = safeStorage(() => port.sessionStorage);
  if (storage.get(GUEST_RETURN_KEY) !== CANCELLED_SHARE) return false;
  storage.remove(GUEST_RETURN_KEY);
  return true;
}
