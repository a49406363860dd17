/** Listeners, told in the order in which they subscribed. */
export function createListeners<Args extends unknown[] = []>() {
  const listeners = new Set<(...args: Args) => void>();
  return {
    subscribe(listener: (...args: Args) => void): () => boolean {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    /** The first listener that throws ends the round, and the caller gets its error. */
    tell(...args: Args): void {
      for (const listener of [...listeners]) listener(...args);
    },
    tellAll(...args: Args): void {
      for (const listener of [...listeners]) {
        try {
          listener(...args);
        } catch {
          // Its fault concerns neither the other listeners nor the operation that they hear of.
        }
      }
    },
    clear: () => listeners.clear(),
  };
}

export type Listeners<Args extends unknown[] = []> = ReturnType<typeof createListeners<Args>>;
