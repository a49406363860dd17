import { isFailedLoadState } from "../../../lib/load-state.ts";
import { type PageEvents, sendPageEvent } from "../../../lib/page-events.ts";

export const OPENING_READY_EVENT = "marquil:opening-scene-observation";

/** Tells one observed load from another by identity; the same key travels with all its events. */
export type ReadyOperation = Readonly<Record<never, never>>;

export interface OpeningReadySource {
  /** Null when refused: the source is done, the page hidden or the signal aborted. */
  begin(signal?: AbortSignal | null): ReadyOperation | null;
  /** The load with this key has finished its work; "ready" follows once the room is interactive. */
  settled(key: ReadyOperation | null): void;
  cancel(): void;
  dispose(): void;
}

export interface OpeningReadySourceOptions {
  /** Receives the events, and sends `pagehide`. */
  target: EventTarget;
  document: Document;
  /** Carries `data-load-state`. */
  surface: Element;
  /** Watched with its whole subtree. */
  phone: Element;
  isInteractive(): boolean;
  Observer?: typeof MutationObserver;
  /** Whether to report one ready for every operation instead of once in the source's life. */
  repeat?: boolean;
}

const OBSERVED_ATTRIBUTES = [
  "inert",
  "hidden",
  "open",
  "data-load-state",
  "data-lighting-ready",
  "data-presence-navigation",
  "data-presence",
  "data-feed-phase",
  "data-scene-ownership",
  "data-entry-load-status",
];

/**
 * Watches the room loader from outside and tells the product shell when a load starts, when its
 * room can be used and when it was given up. Nothing is replayed to late listeners.
 */
export function createOpeningReadySource({
  target,
  document,
  surface,
  phone,
  isInteractive,
  Observer,
  repeat = false,
}: OpeningReadySourceOptions): OpeningReadySource {
  let active: { key: ReadyOperation; signal?: AbortSignal | null; settled: boolean } | null = null;
  let complete = false;
  let disposed = false;

  const send = (phase: PageEvents[typeof OPENING_READY_EVENT]["phase"], operation: object) => {
    try {
      sendPageEvent(OPENING_READY_EVENT, { phase, operation }, { target });
    } catch {
      // Observation never disturbs the load.
    }
  };
  const end = (phase: "ready" | "cancel") => {
    if (!active) return;
    const { key, signal } = active;
    active = null;
    signal?.removeEventListener("abort", cancel);
    send(phase, key);
  };
  const cancel = () => end("cancel");
  const givenUp = () =>
    document.hidden ||
    active?.signal?.aborted ||
    isFailedLoadState(surface.getAttribute("data-load-state"));

  const evaluate = () => {
    if (!active || disposed || complete) return;
    try {
      if (givenUp()) return cancel();
      if (!active.settled || !isInteractive()) return;
    } catch {
      return cancel();
    }
    if (!repeat) {
      complete = true;
      observer?.disconnect();
    }
    end("ready");
  };
  const onVisibility = () => {
    if (document.hidden) cancel();
  };

  const observer = Observer && new Observer(evaluate);
  observer?.observe(phone, {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter: OBSERVED_ATTRIBUTES,
  });
  document.addEventListener("visibilitychange", onVisibility);
  target.addEventListener("pagehide", cancel);

  return {
    begin(signal) {
      cancel();
      if (disposed || complete || document.hidden || signal?.aborted) return null;
      const key: ReadyOperation = Object.freeze({});
      active = { key, signal, settled: false };
      signal?.addEventListener("abort", cancel, { once: true });
      send("start", key);
      return key;
    },
    settled(key) {
      if (!active || active.key !== key) return;
      active.settled = true;
      evaluate();
    },
    cancel,
    dispose() {
      cancel();
      disposed = true;
      observer?.disconnect();
      document.removeEventListener("visibilitychange", onVisibility);
      target.removeEventListener("pagehide", cancel);
    },
  };
}
