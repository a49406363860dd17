/** A frame can't wait: an answer that would come later counts as a refusal. */
export const isDeferred = (answer: unknown): boolean =>
  typeof (answer as PromiseLike<unknown> | null | undefined)?.then === "function";
