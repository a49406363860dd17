/** How a point room's triangle indices get built: where, at what cost, and how the work gives way. */

import type { Mesh, Object3D } from "three";
import { isAbortError, linkAbort } from "../../../lib/abort.ts";
import { finiteOr } from "../../../lib/numbers.ts";
import type {
  GeometryPreparationOptions,
  GeometryPreparationProgress,
  GeometryQueries,
} from "../../geometry/presence-geometry-runtime.ts";
import { createPresenceGeometryWorker } from "../../geometry/presence-geometry-worker.ts";
import { roomMeshes } from "../../geometry/room-meshes.ts";

/**
 * The wrappers below swap this one method, so nothing else of the geometry is asked for.
 */
type Preparable = Pick<GeometryQueries, "prepare">;
type Prepare = Preparable["prepare"];
type Signal = AbortSignal | null | undefined;

export interface GeometryPreparationRow {
  /**
   * Counts from one and goes on after old rows are dropped: after ten calls the eight kept rows
   * start at 3.
   */
  sequence: number;
  /** Milliseconds. */
  startedAt: number;
  /**
   * Null, like wallMs, as long as the preparation is pending.
   */
  finishedAt: number | null;
  wallMs: number | null;
  status: "pending" | "complete" | "aborted" | "failed";
  /** Null when all were asked for. */
  selectedMeshes: number | null;
  completed: number;
  total: number | null;
  triangles: number | null;
  /**
   * Once true it stays true, so a preparation that reported both ways of working has both flags
   * set.
   */
  workerSeen: boolean;
  cooperativeSeen: boolean;
  hydrateCpuMs: number;
}

export interface GeometryPreparationStatus {
  scope: "geometry-preparation-events-not-frame-fps";
  calls: number;
  recent: GeometryPreparationRow[];
}

export interface GeometryPreparationObserver {
  snapshot(): GeometryPreparationStatus;
  dispose(): void;
}

export interface WorkerRouting extends Pick<GeometryPreparationOptions, "workerFactory"> {
  root: Object3D;
  /** Less than this is indexed sooner than a worker starts. */
  minimumTriangles?: number;
}

/**
 * Used when the routing names no finite minimum of its own. A sum equal to it already counts as
 * large.
 */
const WORKER_TRIANGLES = 4096;
const KEPT_ROWS = 8;

/**
 * Weak keys let an entry go together with its geometry, even though the stored functions refer
 * back to it.
 */
const routings = new WeakMap<Preparable, { root: Object3D; remove(): void }>();
const observers = new WeakMap<Preparable, GeometryPreparationObserver>();

/** Answers how to unwrap it, which leaves a wrapper that came later alone. */
function wrapPrepare(geometry: Preparable, wrap: (inner: Prepare) => Prepare): () => void {
  // The inner method is kept as a plain function and later called without its object, so it must
  // not depend on this.
  const inner = geometry.prepare;
  const wrapper = wrap(inner);
  geometry.prepare = wrapper;
  return () => {
    // Restores only while this wrapper is the outermost. Under a later one it stays in the chain,
    // since putting the inner method back would drop the later wrapper too.
    if (geometry.prepare === wrapper) geometry.prepare = inner;
  };
}

function trianglesOf(mesh: Mesh | undefined): number {
  // An indexed mesh has its corners in the index, any other in its positions. Three make a
  // triangle, so 60 corners count as 20; a missing mesh or count gives 0.
  const corners = mesh?.geometry.index ?? mesh?.geometry.attributes.position;
  return Math.max(0, finiteOr(corners?.count, 0)) / 3;
}

/** Sends large preparations to a worker, unless their caller has chosen; answers the remover. */
export function installLegacyPlacementGeometryWorker(
  geometry: Preparable,
  { root, workerFactory = createPresenceGeometryWorker, minimumTriangles }: WorkerRouting,
): () => void {
  if (!geometry?.prepare || !root?.traverse) {
    throw new TypeError("Owned placement geometry/root required");
  }
  const installed = routings.get(geometry);
  // The first installation stands: a second one for the same root gets its remover, and a
  // different factory or minimum is ignored. Another root is refused.
  if (installed?.root === root) return installed.remove;
  if (installed) throw new TypeError("Placement geometry root changed");
  if (typeof workerFactory !== "function") throw new TypeError("Geometry worker factory required");
  const all = roomMeshes(root);
  // Taken once, at installation. A key that is not in this map adds nothing to the sum.
  const meshes = new Map(all.map((mesh) => [mesh.uuid, mesh]));
  const threshold = finiteOr(minimumTriangles, WORKER_TRIANGLES);
  // Without keys the whole room is weighed. The counts are read at each call, so they follow
  // changes to the meshes' geometry.
  const isLarge = (keys: readonly string[] = [...meshes.keys()]) =>
    keys.reduce((sum, key) => sum + trianglesOf(meshes.get(key)), 0) >= threshold;
  const unwrap = wrapPrepare(geometry, (prepare) => (options = {}) => {
    // A factory of the caller's own is left in place. useWorker true or false settles the matter,
    // and only when it is absent does the size decide.
    const needsWorker = !options.workerFactory && (options.useWorker ?? isLarge(options.meshKeys));
    return prepare(needsWorker ? { ...options, workerFactory } : options);
  });
  function remove(): void {
    unwrap();
    // The comparison keeps an old remover from deleting the entry of a newer installation.
    if (routings.get(geometry)?.remove === remove) routings.delete(geometry);
  }
  routings.set(geometry, { root, remove });
  return remove;
}

function noteProgress(row: GeometryPreparationRow, progress: GeometryPreparationProgress): void {
  for (const name of ["completed", "total", "triangles"] as const) {
    // A missing or non-finite number leaves the last known value standing.
    if (Number.isFinite(progress[name])) row[name] = progress[name];
  }
  row.workerSeen ||= progress.worker === true;
  // Compared with false on purpose: an event that says nothing about a worker sets neither flag.
  row.cooperativeSeen ||= progress.worker === false;
  // Each event's time is added, so the row ends with the sum over the whole preparation.
  row.hydrateCpuMs += finiteOr(progress.hydrateCpuMs, 0);
}

const newRow = (
  sequence: number,
  startedAt: number,
  { meshKeys }: GeometryPreparationOptions,
): GeometryPreparationRow => ({
  sequence,
  startedAt,
  finishedAt: null,
  wallMs: null,
  status: "pending",
  selectedMeshes: meshKeys?.length ?? null,
  completed: 0,
  total: null,
  triangles: null,
  workerSeen: false,
  cooperativeSeen: false,
  hydrateCpuMs: 0,
});

/** Keeps a record of the latest preparations, and changes nothing about them. */
export function observeLegacyPlacementGeometryPreparation(
  geometry: Preparable,
  { now = () => performance.now() } = {},
): GeometryPreparationObserver {
  if (!geometry?.prepare) throw new TypeError("Owned placement geometry required");
  const known = observers.get(geometry);
  // One observer for each geometry; a later caller shares its rows, and a different clock passed
  // then has no effect.
  if (known) return known;
  const rows: GeometryPreparationRow[] = [];
  let calls = 0;
  const unwrap = wrapPrepare(geometry, (prepare) => async (options = {}) => {
    calls += 1;
    const row = newRow(calls, now(), options);
    // push answers the new length, so the ninth row drives out the oldest, even one that is still
    // pending.
    if (rows.push(row) > KEPT_ROWS) rows.shift();
    const onProgress = (progress: GeometryPreparationProgress) => {
      noteProgress(row, progress);
      // The caller's handler still gets each event, and its answer is passed on to the
      // preparation.
      return options.onProgress?.(progress);
    };
    try {
      // Awaited inside the try, so the status and the times are written after the work has
      // settled.
      const result = await prepare({ ...options, onProgress });
      row.status = "complete";
      return result;
    } catch (error) {
      row.status = isAbortError(error) ? "aborted" : "failed";
      throw error;
    } finally {
      row.finishedAt = now();
      // Held at zero in case the given clock runs backwards.
      row.wallMs = Math.max(0, row.finishedAt - row.startedAt);
    }
  });
  const observer: GeometryPreparationObserver = {
    // Rows are copied, so a snapshot does not change while a preparation goes on.
    snapshot: () => ({
      scope: "geometry-preparation-events-not-frame-fps",
      calls,
      recent: rows.map((row) => ({ ...row })),
    }),
    dispose() {
      unwrap();
      if (observers.get(geometry) === observer) observers.delete(geometry);
    },
  };
  observers.set(geometry, observer);
  return observer;
}

/** Gives way once, and stops waiting as soon as the room or the request is aborted. */
export async function yieldLegacyPlacementPreparation(
  yieldControl: (signal?: Signal) => unknown,
  roomSignal: Signal,
  requestSignal: Signal,
): Promise<void> {
  // Either signal may have been aborted already; then nothing is waited for.
  roomSignal?.throwIfAborted();
  requestSignal?.throwIfAborted();
  // With one signal or none, or the same one twice, it can be passed straight on.
  if (!roomSignal || !requestSignal || roomSignal === requestSignal) {
    await yieldControl(requestSignal ?? roomSignal);
    return;
  }
  // yieldControl takes a single signal, so a third one follows both. Aborting it leaves the room's
  // and the request's own signals alone.
  const either = linkAbort(roomSignal);
  const follow = () => either.abort(requestSignal.reason);
  requestSignal.addEventListener("abort", follow, { once: true });
  try {
    await yieldControl(either.signal);
  } finally {
    either.release();
    // Without this, a request that yields often would gather one listener for each wait.
    requestSignal.removeEventListener("abort", follow);
  }
}
