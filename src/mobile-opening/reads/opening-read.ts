/**
 * The page's first network read starts while the page still parses. It is held here for this
 * document until a reader with the very same request takes it over.
 */
export interface OpeningRequest {
  /** Already passed through `transportUrl`. */
  url: string;
  method: "GET" | "POST";
  body?: string;
  headers: Record<string, string>;
}

export interface OpeningReadOptions {
  method?: string;
  body?: unknown;
  headers?: HeadersInit;
  signal?: AbortSignal | null;
}

export interface TakenOpeningRead {
  response: Response;
  /** Detaches the caller's signal; call it once the response is no longer needed. */
  release(): void;
}

interface HeldOpeningRead extends OpeningRequest {
  controller: AbortController;
  fetch: typeof fetch;
  promise: Promise<Response>;
  /** Cancels both timers and the page-hide listener. */
  cleanup(): void;
}

/** The page's global object. Inline scripts and modules find the held read there under one key. */
export type OpeningReadScope = typeof globalThis & { [HELD_READ]?: HeldOpeningRead };

const HELD_READ = Symbol.for("marquil.public-opening-read.v2");

/** Until the response headers arrive. */
const DEADLINE_MS = 20_000;
/** From the start, whether or not the response has arrived. */
const RETENTION_MS = 120_000;

type ReadMark = "read-start" | "read-ready" | "read-failed" | "read-reused";

function mark(scope: OpeningReadScope, name: ReadMark): void {
  scope.performance?.mark?.(`tolvane.opening.${name}`);
  scope.document?.documentElement.setAttribute("data-opening-read", name);
}

function forget(scope: OpeningReadScope, held: HeldOpeningRead): void {
  if (scope[HELD_READ] === held) delete scope[HELD_READ];
  held.cleanup();
}

/** Starts and holds one read; does nothing while another is held. */
export function holdOpeningRead(scope: OpeningReadScope, request: OpeningRequest): void {
  if (scope[HELD_READ]) return;
  const controller = new AbortController();
  const cancel = () => {
    controller.abort();
    forget(scope, held);
  };
  const deadline = setTimeout(cancel, DEADLINE_MS);
  const retention = setTimeout(cancel, RETENTION_MS);
  const held: HeldOpeningRead = {
    ...request,
    controller,
    fetch: scope.fetch,
    promise: Promise.resolve().then(async () => {
      const response = await send(scope, held);
      clearTimeout(deadline);
      mark(scope, "read-ready");
      return response;
    }),
    cleanup() {
      clearTimeout(deadline);
      clearTimeout(retention);
      scope.removeEventListener?.("pagehide", cancel);
    },
  };
  scope[HELD_READ] = held;
  scope.addEventListener?.("pagehide", cancel, { once: true });
  mark(scope, "read-start");
  held.promise.catch(() => {
    forget(scope, held);
    mark(scope, "read-failed");
  });
}

/** A copy of the held answer, which stays for its taker; null when nothing is held. */
export async function copyOpeningRead(
  scope: OpeningReadScope = globalThis,
): Promise<Response | null> {
  const response = await scope[HELD_READ]?.promise;
  return response?.clone() ?? null;
}

async function send(scope: OpeningReadScope, held: HeldOpeningRead): Promise<Response> {
  const response = await held.fetch.call(scope, held.url, {
    method: held.method,
    headers: held.headers,
    body: held.body,
    signal: held.controller.signal,
    credentials: "omit",
    cache: "no-store",
    redirect: "error",
  });
  const requested = new URL(held.url, scope.location?.href).origin;
  if (response.redirected || (response.url && new URL(response.url).origin !== requested)) {
    throw new Error("Opening response origin mismatch");
  }
  return response;
}

/**
 * Hands the held read to a caller whose URL, method, body and `fetch` are the same. Null means that
 * the caller sends its own request. From here on the caller's own deadline and signal govern.
 */
export function takeOpeningRead(
  url: string,
  options: OpeningReadOptions,
  fetchImpl: typeof fetch,
  scope: OpeningReadScope = globalThis,
): Promise<TakenOpeningRead> | null {
  const held = scope[HELD_READ];
  if (
    !held ||
    held.url !== url ||
    held.method !== (options.method ?? "GET") ||
    (held.body ?? null) !== (options.body ?? null) ||
    held.fetch !== fetchImpl
  ) {
    return null;
  }
  forget(scope, held);
  const language = (headers?: HeadersInit) => new Headers(headers).get("Accept-Language");
  if (language(held.headers) !== language(options.headers) || held.controller.signal.aborted) {
    held.controller.abort();
    return null;
  }
  return followCaller(scope, held, options.signal);
}

async function followCaller(
  scope: OpeningReadScope,
  held: HeldOpeningRead,
  signal: AbortSignal | null | undefined,
): Promise<TakenOpeningRead> {
  const abort = () => held.controller.abort(signal?.reason);
  const release = () => signal?.removeEventListener("abort", abort);
  if (signal?.aborted) abort();
  else signal?.addEventListener("abort", abort, { once: true });
  mark(scope, "read-reused");
  try {
    return { response: await held.promise, release };
  } catch (error) {
    release();
    throw error;
  }
}
