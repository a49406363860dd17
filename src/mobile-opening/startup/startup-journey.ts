import { onPageEvent, sendPageEvent } from "../../lib/page-events.ts";
import { isEntryReason } from "./startup-policy.ts";

type EntryDetail = Record<string, unknown>;

/** The part of the plaza that can fold itself from the sign-in sheet into the planet. */
export interface JourneyPlaza {
  /** True once the first picture is laid out. */
  prepareStartup(): boolean;
  /** True once the passage has begun. */
  enterFromStartup(hooks: {
    onReady(detail: EntryDetail): void;
    onComplete(detail: EntryDetail): void;
  }): boolean;
}

export interface StartupJourneyOptions {
  events?: EventTarget;
  now?(): number;
  raf?(run: () => void): number;
  cancel?(frame: number): void;
  /** A launch film shows the passage itself; the plaza then keeps still. */
  presentationOwned?(): boolean;
}

const PREPARE_MS = 2000;
const ENTER_MS = 1500;

/**
 * Leads from the sign-in sheet into the planet where no launch film does it. A plaza that is not
 * ready is asked again with every frame, for a while. Returns what ends the journey.
 */
export function attachStartupJourney(
  plaza: JourneyPlaza,
  {
    events = window,
    now = () => performance.now(),
    raf = (run) => requestAnimationFrame(run),
    cancel = (frame) => cancelAnimationFrame(frame),
    presentationOwned = () => false,
  }: StartupJourneyOptions = {},
): () => void {
  const listeners = new AbortController();
  let frame: number | undefined;
  let entering = false;

  function stop() {
    if (frame !== undefined) cancel(frame);
    frame = undefined;
  }

  function retry(attempt: () => boolean, duration: number, giveUp?: () => void) {
    stop();
    const end = now() + duration;
    const next = () => {
      frame = undefined;
      if (attempt() || listeners.signal.aborted) return;
      if (now() < end) frame = raf(next);
      else giveUp?.();
    };
    next();
  }

  function send(
    name: "marquil:startup-enter-ready" | "marquil:startup-enter-complete",
    detail: EntryDetail,
  ) {
    if (!listeners.signal.aborted) sendPageEvent(name, detail, { target: events });
  }

  function enter(reason: string) {
    entering = true;
    const onReady = (detail: EntryDetail) =>
      send("marquil:startup-enter-ready", { ...detail, reason });
    const onComplete = (detail: EntryDetail) => {
      entering = false;
      send("marquil:startup-enter-complete", { ...detail, reason });
    };
    retry(
      () => plaza.enterFromStartup({ onReady, onComplete }),
      ENTER_MS,
      () => {
        const detail = { mode: "unavailable", animated: false };
        onReady(detail);
        onComplete(detail);
      },
    );
  }

  const isFree = () => !entering && !presentationOwned();
  const hearing = { target: events, signal: listeners.signal };
  onPageEvent(
    "marquil:login-visible",
    (detail) => {
      if (detail?.entrance === "startup" && isFree())
        retry(() => plaza.prepareStartup(), PREPARE_MS);
    },
    hearing,
  );
  onPageEvent(
    "marquil:login-hidden",
    () => {
      if (!entering) stop();
    },
    hearing,
  );
  onPageEvent(
    "marquil:startup-enter",
    (detail) => {
      if (isEntryReason(detail?.reason) && isFree()) enter(detail.reason);
    },
    hearing,
  );

  function dispose() {
    stop();
    listeners.abort();
  }
  events.addEventListener("pagehide", dispose, { signal: listeners.signal });
  return dispose;
}
