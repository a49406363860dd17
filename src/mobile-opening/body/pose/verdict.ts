/** Refusals are returned, not thrown. A reason is lower-case words joined by hyphens. */

export interface Refusal {
  status: "blocked";
  reason: string;
  /** The same request may succeed later, unchanged. */
  retryable?: boolean;
  detail?: string;
}

/** What every solver tells of its last run; each adds what it measured. */
export interface Diagnostic {
  status: string;
  reason?: string | null;
}

export const blocked = <Extra extends object = object>(reason: string, extra?: Extra) =>
  ({ status: "blocked", reason, ...extra }) as Refusal & NoInfer<Extra>;

/** What diagnostics keep of an error. */
export const detailOf = (error: unknown): string =>
  String(error instanceof Error ? error.message : error).slice(0, 240);

export const unsupported = (reason: string) => ({ status: "unsupported" as const, reason });

export const hasFailed = (diagnostic: Partial<Diagnostic> | null | undefined) =>
  diagnostic?.status === "unsupported" || diagnostic?.status === "unreachable";

/** A frame can't wait: an answer that would come later counts as a refusal. */
export const isDeferred = (answer: unknown): boolean =>
  typeof (answer as PromiseLike<unknown> | null | undefined)?.then === "function";

/** Counts by identity, and only to whoever issued it. */
export type Token = Readonly<object>;

export const newToken = (): Token => Object.freeze({});
