/** How furniture is marked: a choice of this device, which the account product's settings make. */
import { onPageEvent, sendPageEvent } from "../../../lib/page-events.ts";
import { safeStorage } from "../../../lib/storage.ts";

export const HOTSPOT_MODES = Object.freeze(["dots", "hidden", "icons"] as const);
export const HOTSPOT_MODE_KEY = "tolvane.furniture-markers.v1";
export type HotspotMode = (typeof HOTSPOT_MODES)[number];

type MaybeWindow = Window | null | undefined;

const CHANGED = "marquil:furniture-markers-changed";

/** Holds even where the store refuses it. */
const remembered = new WeakMap<Window, HotspotMode>();

export const isHotspotMode = (value: unknown): value is HotspotMode =>
  HOTSPOT_MODES.some((mode) => mode === value);

const storeOf = (window: MaybeWindow) => safeStorage(() => window?.localStorage);

export function readHotspotMode(window: MaybeWindow): HotspotMode {
  const mode = (window && remembered.get(window)) ?? storeOf(window).get(HOTSPOT_MODE_KEY);
  return isHotspotMode(mode) ? mode : "dots";
}

export function writeHotspotMode(window: MaybeWindow, mode: unknown): boolean {
  if (!window || !isHotspotMode(mode)) return false;
  remembered.set(window, mode);
  storeOf(window).set(HOTSPOT_MODE_KEY, mode);
  sendPageEvent(CHANGED, { mode }, { target: window });
  return true;
}

/** Hears this tab and the others, also when the mode stays the same. */
export function subscribeHotspotMode(window: MaybeWindow, listener: (mode: HotspotMode) => void) {
  if (!window) return () => {};
  const listening = new AbortController();
  const { signal } = listening;
  const hearTab = (detail?: { mode?: unknown }) => {
    if (!isHotspotMode(detail?.mode)) return;
    remembered.set(window, detail.mode);
    listener(detail.mode);
  };
  const hearOthers = ({ key }: StorageEvent) => {
    if (key && key !== HOTSPOT_MODE_KEY) return;
    remembered.delete(window);
    listener(readHotspotMode(window));
  };
  onPageEvent(CHANGED, hearTab, { signal, target: window });
  window.addEventListener("storage", hearOthers, { signal });
  return () => listening.abort();
}

export interface HotspotDisplayOptions {
  container: HTMLElement;
  affordances: { readonly displayMode: HotspotMode; setDisplayMode(mode: HotspotMode): unknown };
  onChange?(): void;
}

/** Keeps one layer of dots in the chosen mode. */
export function createHotspotDisplay({ container, affordances, onChange }: HotspotDisplayOptions) {
  const window = container.ownerDocument.defaultView;
  let disposed = false;

  function apply(mode: HotspotMode) {
    if (affordances.displayMode === mode) return;
    affordances.setDisplayMode(mode);
    onChange?.();
  }

  apply(readHotspotMode(window));
  const unsubscribe = subscribeHotspotMode(window, apply);
  return {
    setMode(mode: unknown): boolean {
      if (disposed || !isHotspotMode(mode)) return false;
      writeHotspotMode(window, mode);
      apply(mode);
      return true;
    },
    get mode() {
      return affordances.displayMode;
    },
    dispose() {
      disposed = true;
      unsubscribe();
    },
  };
}
