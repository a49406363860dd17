import { Worker } from "node:worker_threads";
import type { CrewOrder } from "./bake-plan.ts";

/** Worker threads that bake one room after the other. */
export interface Crew {
  /** Hands an order to everybody; resolves once all have finished it. */
  run(order: CrewOrder): Promise<void>;
  dismiss(): Promise<void>;
}

/** The threads start with the first order, so that a crew without work costs nothing. */
export function hireCrew(count: number): Crew {
  let workers: Worker[] = [];
  return {
    async run(order) {
      if (workers.length === 0) workers = Array.from({ length: Math.max(1, count) }, startWorker);
      await Promise.all(workers.map((worker) => finish(worker, order)));
    },
    async dismiss() {
      await Promise.all(workers.map((worker) => worker.terminate()));
    },
  };
}

function startWorker(): Worker {
  return new Worker(new URL("./start-worker.mjs", import.meta.url));
}

function finish(worker: Worker, order: CrewOrder): Promise<void> {
  return new Promise((resolve, reject) => {
    const settle = (act: () => void) => {
      worker.off("message", done);
      worker.off("error", failed);
      act();
    };
    const done = () => settle(resolve);
    const failed = (error: Error) => settle(() => reject(error));
    worker.on("message", done);
    worker.on("error", failed);
    worker.postMessage(order);
  });
}
