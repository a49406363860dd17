import { once } from "node:events";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";

const HERE = dirname(fileURLToPath(import.meta.url));

/** Calls a module's export in a thread of its own. The module's path is from this folder. */
export async function callInWorker<Result>(
  module: string,
  name: string,
  input: unknown,
): Promise<Result> {
  const worker = new Worker(join(HERE, "start-worker.mjs"), {
    workerData: { module, name, input },
  });
  try {
    const [result] = await once(worker, "message");
    return result;
  } finally {
    await worker.terminate();
  }
}
