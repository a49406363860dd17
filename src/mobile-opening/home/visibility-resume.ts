export interface OpeningVisibilityResumeOptions<Owner> {
  /** A record of the fully prepared room, or nothing when it may not be kept. */
  capture(): Owner | null | undefined;
  /** Whether that room is still exactly the one shown. */
  current(owner: Owner): boolean;
  available(): boolean;
  /** Shows the room again; asks `valid` after each of its own waits. True when it succeeded. */
  restore(owner: Owner, valid: () => boolean): Promise<boolean>;
  /** The ordinary way to a room. */
  fallback(): unknown;
}

export interface OpeningVisibilityResume {
  invalidate(): void;
  suspend(): void;
  /** True when the room that `suspend` captured is shown again. */
  resume(): Promise<boolean>;
}

/**
 * Keeps a prepared room over the time that the page is hidden, so that it is shown again instead of
 * loaded again. Another hide, load or page exit takes the restore's effect away.
 */
export function createOpeningVisibilityResume<Owner>({
  capture,
  current,
  available,
  restore,
  fallback,
}: OpeningVisibilityResumeOptions<Owner>): OpeningVisibilityResume {
  let epoch = 0;
  let retained: Owner | null = null;
  let running: Promise<boolean> | null = null;

  const invalidate = () => {
    epoch += 1;
    retained = null;
    running = null;
  };

  const recover = async (since: number) => {
    if (epoch === since && available()) await fallback();
    return false;
  };

  const restoreOwner = async (owner: Owner, since: number): Promise<boolean> => {
    await null;
    const owned = () => epoch === since && retained === owner && available();
    const valid = () => owned() && current(owner);
    if (!valid()) return false;
    let restored = false;
    try {
      restored = (await restore(owner, valid)) === true;
    } catch {
      // Handled like an answer of false.
    }
    if (!owned()) return false;
    if (restored && current(owner)) return true;
    retained = null;
    return recover(since);
  };

  return {
    invalidate,
    suspend() {
      invalidate();
      try {
        retained = capture() ?? null;
      } catch {
        // The next resume takes the ordinary way.
      }
    },
    resume() {
      if (!available()) return Promise.resolve(false);
      if (running) return running;
      const owner = retained;
      const since = epoch;
      if (owner === null || !current(owner)) {
        retained = null;
        return recover(since);
      }
      const operation = restoreOwner(owner, since).finally(() => {
        if (running === operation) running = null;
      });
      running = operation;
      return operation;
    },
  };
}
