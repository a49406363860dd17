import { type LinkedAbort, linkAbort } from "../../../lib/abort.ts";
import type { Caller, RoomPresence } from "../presence-operations.ts";
import { messageOf, pageShown } from "../shown-stage.ts";
import { characterKey } from "./choice.ts";
import { type Host, isDisposed } from "./host.ts";

export function reportResourceMemory({ resources, status }: Pick<Host, "resources" | "status">) {
  const { decodedResources, rawBytes, decodedBytes, retiringLoads } = resources.diagnostics;
  status.set("presenceResources", decodedResources);
  status.set("presenceRawBytes", rawBytes);
  status.set("presenceDecodedBytes", decodedBytes);
  status.set("presenceRetiringLoads", retiringLoads);
}

interface Download {
  room: unknown;
  key: string;
  signal: AbortSignal | undefined;
  isForStay: boolean;
  own: LinkedAbort;
  operation: Promise<void>;
}

/** Downloads the chosen resident's model while its room is still loading; one at a time. */
export function createRawPrefetch(
  host: Pick<Host, "options" | "status" | "life" | "choice" | "resources">,
) {
  const { options, status, choice, resources } = host;
  let running: Download | undefined;

  function cancel() {
    if (!running) return;
    running.own.abort();
    running = undefined;
    status.set("presencePrefetch", "cancelled");
  }

  /** Whether a later load of the room may want it. While its cast is read anew, nobody is known to live there. */
  function outlivesLoad(): boolean {
    if (!running?.isForStay || running.signal?.aborted) return false;
    const key = choice.selectedKey();
    return running.room === options.getContext().room && (!key || key === running.key);
  }

  function start(given: Parameters<RoomPresence["prefetchSelected"]>[0] = {}): Promise<void> {
    const isForStay = given.stay !== undefined;
    const { signal, current = () => true }: Caller = isForStay ? { signal: given.stay } : given;
    const { room, blocked } = options.getContext();
    const selected = choice.selectedChoice();
    const key = characterKey(selected);
    const wanted = () => !isDisposed(host) && pageShown() && !signal?.aborted && current();
    if (!selected) cancel();
    if (!selected || blocked || !wanted()) return Promise.resolve();
    if (running?.key === key && running.room === room && running.signal === signal)
      return running.operation;
    cancel();
    const own = linkAbort(signal);
    const owned = () =>
      running?.own === own &&
      wanted() &&
      options.getContext().room === room &&
      choice.selectedKey() === key;
    status.set("presencePrefetch", "loading");
    status.clear("presencePrefetchError");
    const operation = resources
      .prefetch(selected, own.signal)
      .then(() => {
        if (!owned()) return;
        status.set("presencePrefetch", "ready");
        reportResourceMemory(host);
      })
      .catch((error: unknown) => {
        if (!owned()) return;
        status.set("presencePrefetch", "failed");
        status.set("presencePrefetchError", messageOf(error));
      })
      .finally(() => {
        own.release();
        if (running?.own === own) running = undefined;
      });
    running = { room, key, signal, isForStay, own, operation };
    return operation;
  }

  return {
    start,
    cancel,
    detach() {
      if (!outlivesLoad()) cancel();
    },
    cancelUnless(key: string) {
      if (running?.key !== key && !outlivesLoad()) cancel();
    },
  };
}

export type RawPrefetch = ReturnType<typeof createRawPrefetch>;
