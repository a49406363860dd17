export interface InteractionBudget {
  /** Counts as input now; for motion that goes on without a finger. */
  touch(): void;
  /** Whether somebody handles the view: a contact is held, or the last input is less than `quietMs` old. */
  active(): boolean;
  begin(id: number): void;
  end(id: number): void;
  reset(): void;
  /** Resolves at the next quiet moment; rejects with the signal's reason. */
  wait(signal?: AbortSignal): Promise<void>;
}

const HELD_CHECK_MS = 80;

/**
 * Lets heavy GPU work give way to direct handling of the view. No timer runs while nobody waits.
 */
export function createInteractionBudget({
  now = () => performance.now(),
  setTimer = (run: () => void, ms: number): unknown => setTimeout(run, ms),
  clearTimer = (timer: unknown) => clearTimeout(timer as number),
  quietMs = 180,
} = {}): InteractionBudget {
  const contacts = new Set<number>();
  let lastInput = Number.NEGATIVE_INFINITY;

  const touch = () => {
    lastInput = now();
  };
  const remaining = () => quietMs - (now() - lastInput);

  return {
    touch,
    active: () => contacts.size > 0 || remaining() > 0,
    begin(id) {
      contacts.add(id);
      touch();
    },
    end(id) {
      if (contacts.delete(id)) touch();
    },
    reset() {
      contacts.clear();
      lastInput = Number.NEGATIVE_INFINITY;
    },
    wait(signal) {
      return new Promise((resolve, reject) => {
        let timer: unknown;
        const abort = () => {
          clearTimer(timer);
          signal?.removeEventListener("abort", abort);
          reject(signal?.reason);
        };
        const check = () => {
          if (signal?.aborted) return abort();
          if (contacts.size > 0) timer = setTimer(check, HELD_CHECK_MS);
          else if (remaining() > 0) timer = setTimer(check, Math.max(1, remaining()));
          else {
            signal?.removeEventListener("abort", abort);
            resolve();
          }
        };
        signal?.addEventListener("abort", abort);
        timer = setTimer(check, 0);
      });
    },
  };
}
