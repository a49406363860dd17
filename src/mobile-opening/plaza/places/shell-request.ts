import { abortError } from "../../../lib/abort.ts";
import type { ShellAnswers } from "../../../lib/page-events.ts";

/**
 * One round trip to the account shell. `send` dispatches the cancelable event and answers as
 * `dispatchEvent` does. Only the first answer, failure or abort counts.
 */
export function askShell(
  send: (answers: ShellAnswers) => boolean,
  { signal, unheard }: { signal?: AbortSignal; unheard: string },
): Promise<unknown> {
  const settled = new AbortController();
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(abortError());
    signal?.addEventListener("abort", () => reject(abortError()), { signal: settled.signal });
    const fail = (error: unknown) =>
      reject(error instanceof Error ? error : new Error("附近发现请求失败"));
    if (send({ signal, resolve, reject: fail })) reject(new Error(unheard));
  }).finally(() => settled.abort());
}
