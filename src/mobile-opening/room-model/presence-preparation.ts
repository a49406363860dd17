import type { Mesh, Object3D } from "three";
import { abortError } from "../../lib/abort.ts";
import { createSeatPreparationYield } from "../../lib/yielding.ts";
import { createTransformWatch, hasShape, shapeOf } from "../geometry/presence-geometry-runtime.ts";
import { bakedGeometry, roomMeshes } from "../geometry/room-meshes.ts";

/** The message of the `AbortError` after which a start-up is worth another try. */
export const PREPARATION_GEOMETRY_CHANGED = "Presence preparation geometry changed";

export interface PresencePreparationOptions {
  root: Object3D;
  signal?: AbortSignal | null;
  current?: () => boolean;
  yieldControl?: (signal?: AbortSignal | null) => unknown;
  /** How long the page's thread is kept at a time; 2 ms by default. */
  budgetMs?: number;
  now?: () => number;
}

/** Paces long work on a room, and ends it with an `AbortError` when it is no longer of use. */
export interface PresencePreparation {
  /** Whether the work is still wanted. */
  current(): boolean;
  /** Throws when it isn't. */
  owner(): void;
  /** Throws too when a mesh came, went, moved or changed its shape. Hiding one is no change. */
  check(): void;
  /** Gives way once, checks, and starts a new slice. */
  paint(): Promise<void>;
  /** The same when the slice is used up; else nothing. */
  checkpoint(): Promise<void> | undefined;
  resetBudget(): void;
  /** Prepares the triangle indices around a point before it is sampled. */
  prepareColumn?(x: number, z: number, referenceY: number, maxStep?: number): Promise<void>;
}

/** Tells whether the meshes under a root are still as they were. */
function pinGeometry(root: Object3D): () => boolean {
  const { watch, look } = createTransformWatch();
  const pinnedAt = 1;
  let now = pinnedAt;
  const meshes = () => roomMeshes(root);
  const asBaked = (mesh: Mesh) => ({ geometry: bakedGeometry(mesh) });
  const pins = meshes().map((mesh) => ({
    mesh,
    shape: shapeOf(asBaked(mesh)),
    place: watch(mesh),
  }));
  for (const { place } of pins) look(place, now);
  return () => {
    const present = meshes();
    now += 1;
    return (
      present.length === pins.length &&
      pins.every(({ mesh, shape, place }, at) => {
        look(place, now);
        return present[at] === mesh && place.movedAt <= pinnedAt && hasShape(asBaked(mesh), shape);
      })
    );
  };
}

/** The slices of a preparation, around checks of the caller's own. */
export function createPacer(
  {
    signal,
    current = () => true,
    yieldControl = createSeatPreparationYield(),
    budgetMs = 2,
    now = () => performance.now(),
  }: Omit<PresencePreparationOptions, "root">,
  { owner, check }: Pick<PresencePreparation, "owner" | "check">,
): PresencePreparation {
  let sliceStart = now();

  function resetBudget(): void {
    sliceStart = now();
  }

  async function paint(): Promise<void> {
    owner();
    await yieldControl(signal);
    check();
    resetBudget();
  }

  return {
    current: () => !signal?.aborted && current(),
    owner,
    check,
    paint,
    checkpoint: () => (now() - sliceStart >= budgetMs ? paint() : undefined),
    resetBudget,
  };
}

export function createPresencePreparation(
  options: PresencePreparationOptions,
): PresencePreparation {
  const { root, signal, current = () => true } = options;
  const isUnchanged = pinGeometry(root);

  function owner(): void {
    signal?.throwIfAborted();
    if (!current()) throw abortError("Presence preparation owner changed");
  }

  function check(): void {
    owner();
    if (!isUnchanged()) throw abortError(PREPARATION_GEOMETRY_CHANGED);
  }

  return createPacer(options, { owner, check });
}
