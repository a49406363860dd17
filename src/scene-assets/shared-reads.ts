interface Subscriber<T, P> {
  resolve: (value: T) => void;
  reject: (error: unknown) => void;
  onProgress?: (progress: P) => void;
}

interface SharedRead<T, P> {
  controller: AbortController;
  subscribers: Set<Subscriber<T, P>>;
  settled: boolean;
  latest?: P;
}

export interface JoinOptions<P> {
  signal?: AbortSignal | null;
  onProgress?: (progress: P) => void;
}

/**
 * Running reads by key, each shared by everybody who asks for the same. A caller's abort ends only
 * its own wait; the read ends when the last caller has left, and a later one then starts afresh.
 */
export function createSharedReads<T, P = never>(cancelled: () => unknown) {
  const running = new Map<string, SharedRead<T, P>>();

  function begin(
    key: string,
    start: (signal: AbortSignal, publish: (progress: P) => void) => Promise<T>,
  ): SharedRead<T, P> {
    const read: SharedRead<T, P> = {
      controller: new AbortController(),
      subscribers: new Set(),
      settled: false,
    };
    running.set(key, read);
    const publish = (progress: P) => {
      read.latest = progress;
      for (const subscriber of [...read.subscribers]) report(subscriber.onProgress, progress);
    };
    const settle = (tell: (subscriber: Subscriber<T, P>) => void) => {
      read.settled = true;
      if (running.get(key) === read) running.delete(key);
      for (const subscriber of [...read.subscribers]) tell(subscriber);
    };
    // Deferred, so that the first caller has subscribed before anything is published.
    Promise.resolve()
      .then(() => start(read.controller.signal, publish))
      .then(
        (value) => settle(({ resolve }) => resolve(value)),
        (error) => settle(({ reject }) => reject(error)),
      );
    return read;
  }

  function subscribe(
    key: string,
    read: SharedRead<T, P>,
    { signal, onProgress }: JoinOptions<P>,
  ): Promise<T> {
    return new Promise((resolve, reject) => {
      const leave = () => {
        read.subscribers.delete(subscriber);
        signal?.removeEventListener("abort", cancel);
      };
      const cancel = () => {
        leave();
        reject(cancelled());
        if (read.subscribers.size > 0 || read.settled) return;
        if (running.get(key) === read) running.delete(key);
        read.controller.abort(cancelled());
      };
      const subscriber: Subscriber<T, P> = {
        onProgress,
        resolve(value) {
          leave();
          resolve(value);
        },
        reject(error) {
          leave();
          reject(error);
        },
      };
      read.subscribers.add(subscriber);
      signal?.addEventListener("abort", cancel, { once: true });
      if (read.latest) report(onProgress, read.latest);
    });
  }

  return {
    has: (key: string) => running.has(key),
    keys: () => [...running.keys()],
    get size() {
      return running.size;
    },
    /** Joins the running read of the key, or starts one. A late joiner hears the latest progress at once. */
    async join(
      key: string,
      start: (signal: AbortSignal, publish: (progress: P) => void) => Promise<T>,
      options: JoinOptions<P> = {},
    ): Promise<T> {
      if (options.signal?.aborted) throw cancelled();
      return subscribe(key, running.get(key) ?? begin(key, start), options);
    },
    /** Ends the read for everybody. */
    retire(key: string): void {
      const read = running.get(key);
      if (!read) return;
      running.delete(key);
      read.controller.abort(cancelled());
      for (const { reject } of [...read.subscribers]) reject(cancelled());
    },
  };
}

function report<P>(onProgress: ((progress: P) => void) | undefined, progress: P): void {
  try {
    onProgress?.(progress);
  } catch {
    // A listener's fault is no reason to lose the download.
  }
}
