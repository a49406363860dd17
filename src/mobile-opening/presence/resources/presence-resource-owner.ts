import { abortError, type LinkedAbort, linkAbort } from "../../../lib/abort.ts";
import type {
  CharacterResources,
  LoadableChoice,
} from "../../../lib/game/character-files/character-resources.ts";
import type { ResidentCache } from "./presence-cast.ts";

export interface ResidentResourceSet {
  resources: Pick<CharacterResources, "prefetch" | "prefetchBudgeted" | "diagnostics" | "dispose">;
  cache: Pick<ResidentCache, "get" | "dispose">;
  /** The texture transcoder, with its workers. */
  decoder: { dispose(): unknown };
}

interface OwnedSet extends ResidentResourceSet {
  loads: Set<Promise<unknown>>;
  requests: Set<LinkedAbort>;
}

type PrefetchBudget = Parameters<CharacterResources["prefetchBudgeted"]>[2];

const NOTHING_HELD = { rawBytes: 0, decodedBytes: 0, decodedResources: 0 };
const retired = () => abortError("人物资源已退出");

/**
 * Holds what loading a resident needs, from the first request to the next trim. A parse can't be
 * cancelled, so a trimmed set keeps its decoder until its loads have settled, and the next set waits
 * for that.
 */
export function createPresenceResourceOwner({ create }: { create(): ResidentResourceSet }) {
  let live: OwnedSet | undefined;
  const retiring = new Map<OwnedSet, Promise<unknown>>();
  let generation = 0;
  let disposed = false;

  async function request<T>(
    signal: AbortSignal | undefined,
    start: (set: OwnedSet, signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    const asked = generation;
    const check = () => {
      signal?.throwIfAborted();
      if (disposed || asked !== generation) throw retired();
    };
    check();
    if (retiring.size > 0) await Promise.all(retiring.values());
    check();
    live ??= { ...create(), loads: new Set(), requests: new Set() };
    const set = live;
    const own = linkAbort(signal);
    set.requests.add(own);
    let load: Promise<T> | undefined;
    try {
      load = start(set, own.signal);
      set.loads.add(load);
      const result = await load;
      check();
      return result;
    } finally {
      if (load) set.loads.delete(load);
      set.requests.delete(own);
      own.release();
    }
  }

  function retire(set: OwnedSet) {
    for (const running of set.requests) running.abort(retired());
    set.cache.dispose();
    set.resources.dispose();
    const settlement = Promise.allSettled(set.loads)
      .then(() => set.decoder.dispose())
      .finally(() => retiring.delete(set));
    retiring.set(set, settlement);
  }

  /** Resolves when every set retired so far is gone. */
  async function trim(): Promise<void> {
    generation++;
    const set = live;
    live = undefined;
    if (set) retire(set);
    await Promise.all(retiring.values());
  }

  return {
    get: (choice: LoadableChoice, signal?: AbortSignal) =>
      request(signal, ({ cache }, own) => cache.get(choice, own)),
    prefetch: (choice: LoadableChoice, signal?: AbortSignal) =>
      request(signal, ({ resources }, own) => resources.prefetch(choice, own)),
    prefetchBudgeted: (choice: LoadableChoice, signal?: AbortSignal, budget?: PrefetchBudget) =>
      request(signal, ({ resources }, own) => resources.prefetchBudgeted(choice, own, budget)),
    get diagnostics() {
      const retiringLoads = [...retiring.keys()].reduce((sum, { loads }) => sum + loads.size, 0);
      return { ...(live?.resources.diagnostics ?? NOTHING_HELD), retiringLoads };
    },
    trim,
    dispose() {
      disposed = true;
      return trim();
    },
  };
}

export type PresenceResourceOwner = ReturnType<typeof createPresenceResourceOwner>;
