import { decodeAtlas } from "./atlas-images.ts";
import type { AtlasReply, AtlasRequest } from "./atlas-worker.ts";

/** Longer than any phone takes for one atlas. */
const PATIENCE_MS = 10_000;

const startWorker = () =>
  new Worker(new URL("./atlas-worker.ts", import.meta.url), { type: "module" });

/**
 * Decodes atlases in a worker: for each, a phone's page would stand still for 0.3 s. Until the worker
 * listens, and where none runs, the page does it all the same. Replies carry no number, so ask for one
 * picture at a time, as the atlas residency's queue does.
 */
export function createAtlasDecoder(start: () => Worker = startWorker): typeof decodeAtlas {
  let listening: Worker | undefined;
  try {
    const worker = start();
    worker.addEventListener("message", () => (listening = worker), { once: true });
  } catch {
    // Some shells refuse workers.
  }

  function ask(worker: Worker, request: AtlasRequest): Promise<ImageBitmap | null> {
    const done = new AbortController();
    const { signal } = done;
    return new Promise<ImageBitmap | null>((resolve) => {
      const giveUp = () => {
        worker.terminate();
        listening = undefined;
        resolve(null);
      };
      const timer = setTimeout(giveUp, PATIENCE_MS);
      signal.addEventListener("abort", () => clearTimeout(timer));
      const onReply = ({ data }: MessageEvent<AtlasReply>) => resolve(data);
      worker.addEventListener("message", onReply, { signal });
      for (const failure of ["error", "messageerror"])
        worker.addEventListener(failure, giveUp, { signal });
      worker.postMessage(request);
    }).finally(() => done.abort());
  }

  return async (blob, maxSide) =>
    (listening && (await ask(listening, { blob, maxSide }))) ?? decodeAtlas(blob, maxSide);
}
