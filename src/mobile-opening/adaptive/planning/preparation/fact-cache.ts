import type { Vector3 } from "three";
import type { ActionRequest } from "../action-types.ts";
import { isAbout, type PreparationPin } from "./fact-pins.ts";
import type { Fact, PreparationLease } from "./preparation-options.ts";

export interface PreparationEntry extends PreparationPin {
  readonly controller: AbortController;
  /** Missing while its solve is queued or running. */
  result?: Fact;
  readonly request: ActionRequest;
  promise?: Promise<Fact>;
  /** Until it is released, the caller's lease can cancel the solve. */
  lease?: PreparationLease & { release(): void };
}

const SETTLED_FACTS = 16;

export const isLive = (entry: PreparationEntry) =>
  !entry.controller.signal.aborted && entry.current();

/** Admissions, refusals and pending solves of furniture actions, oldest first. */
export class FactCache {
  /** Changes whenever what the cache can answer does. */
  revision = 0;
  readonly #entries = new Set<PreparationEntry>();
  readonly #producers = new WeakMap<object, PreparationEntry>();
  readonly #onPrepared: (fact: Fact) => void;

  constructor(onPrepared: (fact: Fact) => void) {
    this.#onPrepared = onPrepared;
  }

  /** Drops the stale entries that it passes on its way. */
  find(request: ActionRequest, from: Vector3): PreparationEntry | undefined {
    for (const entry of this.#entries) {
      if (!isLive(entry)) {
        this.#evict(entry);
        this.revision++;
      } else if (isAbout(entry, request, from)) return entry;
    }
    return undefined;
  }

  /** Changes nothing. */
  peek(request: ActionRequest, from: Vector3): PreparationEntry | undefined {
    return [...this.#entries].find((entry) => isAbout(entry, request, from) && isLive(entry));
  }

  add(entry: PreparationEntry): void {
    this.#entries.add(entry);
    this.revision++;
    for (const old of this.#entries) {
      if (this.#entries.size <= SETTLED_FACTS) break;
      if (old.result) this.#evict(old);
    }
  }

  has(entry: PreparationEntry): boolean {
    return this.#entries.has(entry);
  }

  /** An admission that was handed out stays good. */
  forget(entry: PreparationEntry): void {
    this.#entries.delete(entry);
  }

  /** Makes the entry answerable for its result, and tells the listener. */
  own(entry: PreparationEntry, fact: Fact): void {
    if (fact.status === "ready") this.#producers.set(fact, entry);
    try {
      this.#onPrepared(fact);
    } catch {
      // The fact is sound whatever became of its listener.
    }
  }

  /** Whether the admission came from an entry that was evicted, cancelled or outdated since. */
  hasExpired(admission: object): boolean {
    const entry = this.#producers.get(admission);
    return entry !== undefined && !isLive(entry);
  }

  cancel(pendingOnly: boolean): void {
    this.revision++;
    for (const entry of this.#entries) if (!pendingOnly || !entry.result) this.#evict(entry);
  }

  #evict(entry: PreparationEntry): void {
    entry.controller.abort();
    this.#entries.delete(entry);
  }
}
