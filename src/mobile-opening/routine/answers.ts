/** A frame can't wait: an answer that would come later counts as a refusal. */
export const isDeferred = (answer: unknown): boolean =>
  typeof (answer as PromiseLike<unknown> | null | undefined)?.then === "function";

/** What diagnostics keep of an error. */
export const detailOf = (error: unknown): string =>
  String(error instanceof Error ? error.message : error).slice(0, 240);
