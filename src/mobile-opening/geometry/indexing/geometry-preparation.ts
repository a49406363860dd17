import { abortError, isAbortError } from "../../../lib/abort.ts";
import type { MeshEntry, MeshRegistry } from "../mesh-registry.ts";
import {
  type GeometryIndexData,
  type GeometryIndexInput,
  geometryIndexBuild,
} from "./geometry-index-build.ts";
import {
  buildGeometryIndexInWorker,
  preparationWorker,
  type WorkerOptions,
} from "./geometry-worker-request.ts";
import {
  type CompletedIndex,
  findCompletedIndex,
  geometryIndexSignature,
  type IndexStore,
  rememberCompletedIndex,
  sameIndexSignature,
} from "./index-store.ts";
import {
  type BudgetOptions,
  type PreparationBudget,
  preparationBudget,
  runWithin,
} from "./preparation-budget.ts";
import { copyIndexInput } from "./triangle-index.ts";

export interface GeometryPreparationProgress {
  /** Meshes that are done, this one included, of all that were asked for, with their triangles. */
  completed: number;
  total: number;
  triangles: number;
  /** Whether a worker is helping. */
  worker: boolean;
  /** What taking over the mesh's index cost the page's thread. */
  hydrateCpuMs: number;
}

export interface GeometryPreparationOptions extends BudgetOptions, WorkerOptions {
  /** The meshes to prepare; all of them by default. */
  meshKeys?: readonly string[];
  onProgress?: (progress: GeometryPreparationProgress) => void;
}

export type GeometryPreparationResult = Pick<
  GeometryPreparationProgress,
  "completed" | "total" | "triangles"
>;

export interface GeometryPreparationSession {
  prepare(meshKeys: readonly string[]): Promise<GeometryPreparationResult>;
  /** Ends the session's work and its worker. */
  dispose(reason?: unknown): void;
}

/** The worker of one preparation or session. Once it failed, the page's thread does the work. */
interface WorkerOwner {
  worker?: Worker;
  isTried: boolean;
}

function endWorker(owner: WorkerOwner): void {
  owner.worker?.terminate();
  owner.worker = undefined;
}

/** Builds an index on the page's own thread, slice by slice. */
export const buildGeometryIndexCooperatively = (
  input: GeometryIndexInput,
  budget: PreparationBudget,
) => runWithin(geometryIndexBuild(input), budget);

/** One mesh under preparation, held to the place and the triangles that it had at the start. */
interface PinnedMesh {
  entry: MeshEntry;
  /** Fails when the work must end or the mesh isn't what it was. */
  check(): void;
  completed: Omit<CompletedIndex, "data">;
}

/** Builds triangle indices ahead of their use. Preparations of one room queue behind each other. */
export function createGeometryPreparation(registry: MeshRegistry, indices: IndexStore) {
  let queue: Promise<unknown> = Promise.resolve();

  function select(meshKeys?: readonly string[]): readonly MeshEntry[] {
    if (!meshKeys) return registry.entries;
    if (!meshKeys.every(registry.find)) {
      throw new RangeError("Unknown geometry preparation mesh key");
    }
    const keys = new Set(meshKeys);
    return registry.entries.filter(({ mesh }) => keys.has(mesh.uuid));
  }

  function pin(entry: MeshEntry, budget: PreparationBudget): PinnedMesh {
    const { mesh, changedAt } = entry;
    const signature = geometryIndexSignature(mesh);
    return {
      entry,
      completed: { signature, matrix: entry.place.world.clone() },
      check() {
        budget.check();
        registry.batch(() => registry.refresh(entry));
        const holds =
          entry.changedAt === changedAt &&
          sameIndexSignature(signature, geometryIndexSignature(mesh));
        if (!holds) throw abortError("Geometry preparation source changed");
      },
    };
  }

  async function build(
    { entry: { mesh }, check, completed: { matrix } }: PinnedMesh,
    options: GeometryPreparationOptions,
    owner: WorkerOwner,
    pace: PreparationBudget,
  ): Promise<GeometryIndexData> {
    const budget: PreparationBudget = {
      ...pace,
      check,
      yieldControl: () => pace.yieldControl().then(check),
    };
    const copyInput = () =>
      runWithin(copyIndexInput(mesh, matrix, indices.hasRoomFor(mesh)), budget);
    const input = await copyInput();
    if (!owner.isTried) {
      owner.isTried = true;
      owner.worker = preparationWorker(options);
    }
    if (!owner.worker) return buildGeometryIndexCooperatively(input, budget);
    try {
      return await buildGeometryIndexInWorker(owner.worker, input, options, budget);
    } catch (error) {
      check();
      if (isAbortError(error)) throw error;
      endWorker(owner);
      // The first copy went to the worker.
      return buildGeometryIndexCooperatively(await copyInput(), budget);
    }
  }

  async function prepareOwned(
    options: GeometryPreparationOptions,
    owner: WorkerOwner,
  ): Promise<GeometryPreparationResult> {
    const budget = preparationBudget(options);
    budget.check();
    const selected = select(options.meshKeys);
    const triangles = selected.reduce((sum, { shape }) => sum + shape.triangles, 0);
    const result = { completed: 0, total: selected.length, triangles };
    /** What was taken over; with what to remember where that is new to the page. */
    const staged: { pinned: PinnedMesh; fresh?: CompletedIndex }[] = [];
    for (const entry of selected) {
      budget.check();
      registry.batch(() => registry.refresh(entry));
      let hydrateCpuMs = 0;
      if (!indices.has(entry.mesh) && entry.shape.triangles) {
        const pinned = pin(entry, budget);
        const known = findCompletedIndex(entry.mesh, entry.place.world);
        const data = known ?? (await build(pinned, options, owner, budget));
        pinned.check();
        // A query may have been quicker.
        if (!indices.has(entry.mesh)) {
          const start = performance.now();
          indices.adopt(entry, data);
          hydrateCpuMs = performance.now() - start;
          const fresh = known ? undefined : { ...pinned.completed, data: Object.freeze(data) };
          staged.push({ pinned, fresh });
        }
      }
      result.completed += 1;
      options.onProgress?.({ ...result, worker: owner.worker !== undefined, hydrateCpuMs });
      budget.check();
      if (budget.isSpent()) await budget.yieldControl();
    }
    for (const { pinned } of staged) {
      if (budget.isSpent()) await budget.yieldControl();
      pinned.check();
    }
    for (const { pinned, fresh } of staged) {
      if (fresh) rememberCompletedIndex(pinned.entry.mesh, fresh);
    }
    return result;
  }

  function enqueue(options: GeometryPreparationOptions, owner: WorkerOwner) {
    const task = queue.then(() =>
      prepareOwned(options, owner).catch((error) => {
        endWorker(owner);
        throw error;
      }),
    );
    queue = task.catch(() => {});
    return task;
  }

  return {
    async prepare(options: GeometryPreparationOptions = {}): Promise<GeometryPreparationResult> {
      const owner: WorkerOwner = { isTried: false };
      return enqueue(options, owner).finally(() => endWorker(owner));
    },

    /** Keeps one worker for several preparations, until it is disposed or its caller's signal aborts. */
    beginPreparation(
      options: Omit<GeometryPreparationOptions, "meshKeys"> = {},
    ): GeometryPreparationSession {
      const owner: WorkerOwner = { isTried: false };
      const controller = new AbortController();
      const follow = () => dispose(options.signal?.reason);
      function dispose(reason: unknown = abortError("Geometry preparation session disposed")) {
        if (controller.signal.aborted) return;
        controller.abort(reason);
        endWorker(owner);
        options.signal?.removeEventListener("abort", follow);
      }
      if (options.signal?.aborted) follow();
      else options.signal?.addEventListener("abort", follow, { once: true });
      return Object.freeze({
        async prepare(meshKeys: readonly string[]) {
          if (!Array.isArray(meshKeys)) {
            throw new TypeError("Geometry session requires explicit mesh keys");
          }
          const { signal } = controller;
          return enqueue({ ...options, signal, meshKeys: [...meshKeys] }, owner);
        },
        dispose,
      });
    },
  };
}
