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

/** Resolves after `ms`, or rejects with an `AbortError` as soon as the signal aborts. */
export function abortableDelay(ms: number, signal?: AbortSignal | null): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(abortError());
    const stop = () => {
      clearTimeout(timer);
      reject(abortError());
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener("abort", stop);
      resolve();
    }, ms);
    signal?.addEventListener("abort", stop, { once: true });
  });
}
