/** The error that ends cancelled work. Callers let it pass silently; it is never shown. */
export function abortError(message = "Aborted"): DOMException {
  return new DOMException(message, "AbortError");
}

export function isAbortError(error: unknown): boolean {
  return error instanceof Object && (error as { name?: unknown }).name === "AbortError";
}

/** Throws an `AbortError` whatever reason the signal was aborted with. */
export function throwIfAborted(signal?: AbortSignal | null): void {
  if (signal?.aborted) throw isAbortError(signal.reason) ? signal.reason : abortError();
}

/** Settles with `work`, or fails with the signal's own reason as soon as it aborts. */
export function unlessAborted<T>(work: Promise<T>, signal?: AbortSignal | null): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal?.reason);
    if (signal?.aborted) stop();
    else signal?.addEventListener("abort", stop, { once: true });
    work.then(resolve, reject).finally(() => signal?.removeEventListener("abort", stop));
  });
}

/** The longest wait that timers know; a longer one would fire at once. */
const MAX_TIMER_MS = 2 ** 31 - 1;

/** Resolves after `ms`, or rejects with an `AbortError` as soon as the signal aborts. */
export function abortableDelay(ms: number, signal?: AbortSignal | null): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(abortError());
    const stop = () => {
      clearTimeout(timer);
      reject(abortError());
    };
    const timer = setTimeout(
      () => {
        signal?.removeEventListener("abort", stop);
        resolve();
      },
      Math.min(ms, MAX_TIMER_MS),
    );
    signal?.addEventListener("abort", stop, { once: true });
  });
}

/** The abort signal of one piece of work that ends with its caller, by its deadline or on demand. */
export type LinkedAbort = {
  readonly signal: AbortSignal;
  /** Whether the deadline passed before the work was released. */
  readonly timedOut: boolean;
  abort(reason?: unknown): void;
  /** Starts the deadline anew: it then bounds a silence, not the whole work. */
  renew(): void;
  /** Stops the deadline and the link to the caller; call it when the work has settled. */
  release(): void;
};

/** Follows `parent`, which may be aborted already, and aborts itself after `timeoutMs` when given. */
export function linkAbort(parent?: AbortSignal | null, timeoutMs?: number): LinkedAbort {
  const controller = new AbortController();
  let timedOut = false;
  const follow = () => controller.abort(parent?.reason);
  if (parent?.aborted) follow();
  else parent?.addEventListener("abort", follow, { once: true });
  const expire = () => {
    timedOut = true;
    controller.abort(abortError("Deadline passed"));
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  const renew = () => {
    clearTimeout(timer);
    if (timeoutMs !== undefined) timer = setTimeout(expire, timeoutMs);
  };
  renew();
  return {
    signal: controller.signal,
    get timedOut() {
      return timedOut;
    },
    abort: (reason) => controller.abort(reason ?? abortError()),
    renew,
    release() {
      clearTimeout(timer);
      parent?.removeEventListener("abort", follow);
    },
  };
}
