import { type LinkedAbort, linkAbort } from "../../../lib/abort.ts";
import type { OpeningCatalogResult } from "../plaza-catalog.ts";

export interface OpeningCatalogState {
  catalog: OpeningCatalogResult | null;
  loading: boolean;
  /** Failure of the last attempt, or what made its result incomplete. */
  error: unknown;
}

export interface OpeningCatalogOptions {
  read(options: {
    signal: AbortSignal;
    onFirstPage(page: OpeningCatalogResult): void;
  }): Promise<OpeningCatalogResult>;
  initialCatalog?: OpeningCatalogResult | null;
  /** A result becomes the shown catalogue. */
  onCommit?(catalog: OpeningCatalogResult): void;
  onChange?(state: OpeningCatalogState): void;
}

export interface OpeningCatalog {
  /** Shows the initial catalogue. */
  seed(): void;
  snapshot(): OpeningCatalogState;
  /** One attempt, which replaces a running one. Never fails: failures land in the state. */
  load(options?: { signal?: AbortSignal | null }): Promise<void>;
}

/** The home page's attempts at the public catalogue: what replaces what on the screen, and when. */
export function createOpeningCatalog({
  read,
  initialCatalog = null,
  onCommit,
  onChange,
}: OpeningCatalogOptions): OpeningCatalog {
  const state: OpeningCatalogState = { catalog: initialCatalog, loading: false, error: null };
  let running: LinkedAbort | null = null;

  const notify = () => onChange?.({ ...state });
  const commit = (catalog: OpeningCatalogResult) => {
    state.catalog = catalog;
    onCommit?.(catalog);
  };

  /** The first page may replace nothing, or a seed that holds no more rooms than the page does. */
  const firstPageFits = (page: OpeningCatalogResult) =>
    !state.catalog ||
    (state.catalog.offline === true && state.catalog.rooms.length <= page.rooms.length);

  const attempt = async (own: LinkedAbort) => {
    const isCurrent = () => running === own && !own.signal.aborted;
    const hadLive = state.catalog !== null && !state.catalog.offline;
    const result = await read({
      signal: own.signal,
      onFirstPage(page) {
        if (!isCurrent() || !firstPageFits(page)) return;
        commit(page);
        notify();
      },
    });
    if (!isCurrent()) return;
    const fillsScreen = !hadLive && !state.catalog?.offline;
    if (result.complete || fillsScreen) commit(result);
    state.error = result.error ?? null;
  };

  return {
    seed() {
      if (!initialCatalog) return;
      commit(initialCatalog);
      notify();
    },
    snapshot: () => ({ ...state }),
    async load({ signal } = {}) {
      running?.abort();
      const own = linkAbort(signal);
      running = own;
      state.loading = true;
      state.error = null;
      notify();
      try {
        await attempt(own);
      } catch (error) {
        if (running === own && !own.signal.aborted) state.error = error;
      } finally {
        own.release();
      }
      if (running !== own) return;
      running = null;
      state.loading = false;
      notify();
    },
  };
}
