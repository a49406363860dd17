/** Refusals are returned, not thrown. A reason is lower-case words joined by hyphens. */

export interface Refusal {
  status: "blocked";
  reason: string;
}

/** What every solver tells of its last run; each adds what it measured. */
export interface Diagnostic {
  status: string;
  reason?: string | null;
}

export const blocked = (reason: string): Refusal => ({ status: "blocked", reason });

export const unsupported = (reason: string) => ({ status: "unsupported" as const, reason });

export const hasFailed = (diagnostic: Partial<Diagnostic> | null | undefined) =>
  diagnostic?.status === "unsupported" || diagnostic?.status === "unreachable";

/** Counts by identity, and only to whoever issued it. */
export type Token = Readonly<object>;

export const newToken = (): Token => Object.freeze({});
