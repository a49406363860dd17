import { abortError } from "../../../lib/abort.ts";
import { clamp, finiteOr } from "../../../lib/numbers.ts";
import type { IndexReply, IndexRequest } from "../geometry-index-worker.ts";
import {
  type GeometryIndexData,
  type GeometryIndexInput,
  triangleCount,
} from "./geometry-index-build.ts";
import { validateGeometryIndex } from "./geometry-index-validation.ts";
import { type PreparationBudget, runWithin } from "./preparation-budget.ts";

export interface WorkerOptions {
  useWorker?: boolean;
  workerFactory?: () => Worker | null | undefined;
  /** How long one mesh may take: 1 ms to a minute, 10 s by default. */
  workerTimeoutMs?: number;
}

const OWNER_POLL_MS = 16;

let requests = 0;

/** A worker if the options offer one and the platform can start it. */
export function preparationWorker({ useWorker, workerFactory }: WorkerOptions): Worker | undefined {
  if (useWorker === false) return undefined;
  try {
    return workerFactory?.() ?? undefined;
  } catch {
    return undefined;
  }
}

/** Sends a request and settles with its reply, or with whatever comes between. */
function requestIndex(
  worker: Worker,
  input: GeometryIndexInput,
  { workerTimeoutMs, signal }: WorkerOptions & { signal?: AbortSignal | null },
  check: () => void,
): Promise<GeometryIndexData | undefined> {
  const request: IndexRequest = { id: ++requests, input };
  const done = new AbortController();
  const { signal: settled } = done;
  const timers: ReturnType<typeof setInterval>[] = [];
  const reply = new Promise<GeometryIndexData | undefined>((resolve, reject) => {
    const fail = (message: string) => reject(new Error(message));
    const onReply = ({ data }: MessageEvent<IndexReply>) => {
      if (data?.id !== request.id) return;
      if (data.protocol !== "geometry-index/v1") fail("Geometry worker protocol mismatch");
      else if ("error" in data) fail(data.error);
      else resolve(data.data);
    };
    const onError = (event: ErrorEvent) => {
      event.preventDefault();
      fail(event.message || "Geometry worker unavailable");
    };
    const onAbort = () => {
      worker.terminate();
      reject(signal?.reason ?? abortError("Geometry preparation cancelled"));
    };
    const poll = () => {
      try {
        check();
      } catch (error) {
        reject(error);
      }
    };
    worker.addEventListener("message", onReply, { signal: settled });
    worker.addEventListener("error", onError, { signal: settled });
    worker.addEventListener(
      "messageerror",
      () => fail("Geometry worker response could not be decoded"),
      { signal: settled },
    );
    signal?.addEventListener("abort", onAbort, { signal: settled });
    const timeoutMs = clamp(finiteOr(workerTimeoutMs, 10_000), 1, 60_000);
    timers.push(setTimeout(fail, timeoutMs, "Geometry worker timed out"));
    timers.push(setInterval(poll, OWNER_POLL_MS));
    const arrays = [input.positions, ...(input.faces ? [input.faces] : [])];
    worker.postMessage(
      request,
      arrays.map(({ buffer }) => buffer),
    );
  });
  return reply.finally(() => {
    done.abort();
    timers.forEach(clearInterval);
  });
}

/**
 * Has a worker build an index and checks the result. The input's arrays are empty afterwards. A
 * failure leaves the worker running, except that an abort ends it at once.
 */
export async function buildGeometryIndexInWorker(
  worker: Worker,
  input: GeometryIndexInput,
  options: WorkerOptions & { signal?: AbortSignal | null },
  budget: PreparationBudget,
): Promise<GeometryIndexData> {
  const expected = { triangles: triangleCount(input), positionFloats: input.positions.length };
  budget.check();
  const data = await requestIndex(worker, input, options, budget.check);
  budget.check();
  if (!data) throw new Error("Geometry worker returned no index");
  await runWithin(validateGeometryIndex(data, expected), budget);
  return data;
}
