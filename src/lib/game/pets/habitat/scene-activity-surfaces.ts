/** The scanner: all things of a room and their upward planes, found in slices of a frame. */
import { Vector3 } from "three";
import { abortError, isAbortError } from "../../../abort.ts";
import { clamp } from "../../../numbers.ts";
import { isOwned, notify, type PetGeometry, type PetGeometryPreparation } from "./pet-geometry.ts";
import {
  type RoomScan,
  type ScanSteps,
  type SceneActivityPlane,
  scanObject,
} from "./plane-scan.ts";
import {
  boundsOf,
  collectSceneObjects,
  type SceneActivityObject,
  type SceneObjectHint,
} from "./scene-objects.ts";

/** Its lists are the scanner's own, and are replaced when the geometry changes. */
export interface SceneActivityState {
  revision: number;
  complete: boolean;
  objects: readonly SceneActivityObject[];
  planes: readonly SceneActivityPlane[];
}

/** The meshes that the scan waits for. With an error it waits until somebody cancels. */
interface Marker {
  keys: readonly string[];
  ready: boolean;
  error?: unknown;
}

interface Scanner {
  readonly geometry: PetGeometry;
  readonly hints: readonly SceneObjectHint[];
  readonly hooks?: PetGeometryPreparation;
  revision: number;
  objects: SceneActivityObject[];
  objectOfMesh: Map<string, SceneActivityObject>;
  planes: SceneActivityPlane[];
  steps?: ScanSteps;
  marker?: Marker;
  /** Shared by the preparations of one scan. */
  scope?: AbortController;
  pending?: object;
  disposed: boolean;
}

const MAX_SLICE_STEPS = 32;
const MAX_SLICE_MS = 3;

function endScope(scanner: Scanner): void {
  scanner.scope?.abort();
  scanner.scope = undefined;
}

function cancelPreparation(scanner: Scanner): void {
  endScope(scanner);
  scanner.pending = undefined;
  if (scanner.marker) scanner.marker = { keys: scanner.marker.keys, ready: false };
}

/** Named things first: the pets' bed is found before the walls are. */
function* scanRoom(scan: RoomScan, objects: readonly SceneActivityObject[]): ScanSteps {
  const lateness = ({ policy }: SceneActivityObject) => Number(policy.role === "generic");
  for (const object of [...objects].sort((a, b) => lateness(a) - lateness(b)))
    yield* scanObject(scan, object);
}

function reset(scanner: Scanner, revision: number): void {
  const { geometry } = scanner;
  cancelPreparation(scanner);
  const meshes = geometry.meshDescriptors();
  const objects = collectSceneObjects(meshes, scanner.hints);
  const { x, z } = boundsOf(meshes.filter(({ kind }) => kind === "architecture")).getSize(
    new Vector3(),
  );
  const scan: RoomScan = { geometry, revision, architectureArea: x * z, planes: [] };
  scanner.marker = undefined;
  scanner.revision = revision;
  scanner.objects = objects;
  scanner.objectOfMesh = new Map(
    objects.flatMap((object) => object.meshKeys.map((key) => [key, object] as const)),
  );
  scanner.planes = scan.planes;
  scanner.steps = scanRoom(scan, objects);
}

async function admit(scanner: Scanner, hooks: PetGeometryPreparation, marker: Marker) {
  if (marker.error !== undefined || scanner.pending) return;
  const { geometry } = scanner;
  scanner.scope ??= new AbortController();
  const { signal } = scanner.scope;
  const current = () => !signal.aborted && isOwned(hooks);
  const isAwaited = () => current() && scanner.marker === marker;
  const token = {};
  scanner.pending = token;
  try {
    await Promise.resolve();
    if (!current()) throw abortError("Surface preparation retired");
    await hooks.prepareGeometry(marker.keys, { geometry, signal, current });
    if (!isAwaited() || geometry.getRevision() !== scanner.revision) return;
    marker.ready = true;
    notify(() => hooks.onPrepared?.());
  } catch (error) {
    if (!isAwaited()) return;
    endScope(scanner);
    if (isAbortError(error)) return;
    marker.error = error;
    notify(() => hooks.onError?.(error));
  } finally {
    if (scanner.pending === token) scanner.pending = undefined;
  }
}

/** False while the scan has to wait. */
function passMarker(scanner: Scanner): boolean {
  const { marker, hooks } = scanner;
  if (marker && hooks && !marker.ready) {
    void admit(scanner, hooks, marker);
    return false;
  }
  scanner.marker = undefined;
  return true;
}

function runSlice(scanner: Scanner, maxMs: number, maxSteps: number): void {
  if (scanner.disposed) return;
  const revision = scanner.geometry.getRevision();
  if (revision === scanner.revision && !scanner.steps) return;
  if (!isOwned(scanner.hooks)) {
    if (scanner.scope || scanner.pending) cancelPreparation(scanner);
    return;
  }
  if (revision !== scanner.revision) reset(scanner, revision);
  const end = performance.now() + clamp(maxMs, 0.1, MAX_SLICE_MS);
  let left = Math.min(MAX_SLICE_STEPS, maxSteps);
  while (scanner.steps && passMarker(scanner) && left > 0 && performance.now() < end) {
    left -= 1;
    const step = scanner.steps.next();
    if (step.done) {
      scanner.steps = undefined;
      endScope(scanner);
    } else if (step.value) scanner.marker = { keys: step.value, ready: false };
  }
}

export type SceneActivitySurfaces = ReturnType<typeof createSceneActivitySurfaces>;

export function createSceneActivitySurfaces(
  geometry: PetGeometry,
  hints: readonly SceneObjectHint[] = [],
  hooks?: PetGeometryPreparation,
) {
  const scanner: Scanner = {
    geometry,
    hints,
    hooks,
    revision: -1,
    objects: [],
    objectOfMesh: new Map(),
    planes: [],
    disposed: false,
  };
  const cancel = () => cancelPreparation(scanner);
  hooks?.signal?.addEventListener("abort", cancel);

  function getState(): SceneActivityState {
    const { revision, steps, objects, planes } = scanner;
    return { revision, complete: !steps && revision !== -1, objects, planes };
  }

  return {
    advance(maxMs = 2, maxSteps = 12): SceneActivityState {
      geometry.batch(() => runSlice(scanner, maxMs, maxSteps));
      return getState();
    },
    getState,
    objectOfMesh: (meshKey: string) => scanner.objectOfMesh.get(meshKey),
    getPreparationState() {
      const { pending, marker, disposed } = scanner;
      const { keys = [], ready = false, error } = marker ?? {};
      return { pending: pending !== undefined, meshKeys: keys, ready, error, disposed };
    },
    cancelPreparation: cancel,
    dispose(): void {
      scanner.disposed = true;
      cancel();
      scanner.steps = undefined;
      hooks?.signal?.removeEventListener("abort", cancel);
    },
  };
}
