/** Through all planes of a room, a slice at a call, for a pet and all others of its kind and size. */
import { isAbortError } from "../../../abort.ts";
import type { PetChoice } from "../catalog/pet-catalog.ts";
import { sizeOfHeight } from "../ground/pet-size.ts";
import type { ContactPreparations, PetContactPreparation } from "./contact-preparation.ts";
import type { Ground } from "./ground.ts";
import { isOwned, notify } from "./pet-geometry.ts";
import {
  type DiscoverySteps,
  discoverPlane,
  discoveryRetired,
  type PetSurface,
} from "./plane-discovery.ts";
import type { SceneActivityPlane } from "./plane-scan.ts";
import type { SceneSurfaceActivity } from "./scene-activity-policy.ts";
import type { SceneActivityState } from "./scene-activity-surfaces.ts";

/** Holds for one revision of the scanner. */
export interface PetDiscoveryCache {
  readonly ground: Ground;
  readonly preparations?: ContactPreparations;
  /** The first of those that share it. */
  readonly pet: PetChoice;
  readonly revision: number;
  /** Of the next plane. */
  index: number;
  readonly targets: PetSurface[];
  readonly results: Map<string, SceneSurfaceActivity>;
  scan?: DiscoverySteps<PetSurface | undefined>;
  pending?: Promise<void>;
  preparation?: PetContactPreparation;
  /** Nothing more is discovered while it is set. */
  failed?: unknown;
}

const SLICE_STEPS = 16;
const SLICE_MS = 2;
const RADIUS_FACTOR = 0.55;

/** What was found stays; the plane under way will begin again. */
export function interruptDiscovery(cache: PetDiscoveryCache): void {
  cache.preparation?.dispose();
  cache.preparation = cache.pending = cache.scan = cache.failed = undefined;
}

function beginPlane(cache: PetDiscoveryCache, plane: SceneActivityPlane) {
  const { ground, pet, preparations, results } = cache;
  return discoverPlane({
    ground,
    pet,
    size: sizeOfHeight(pet.height),
    plane,
    preparation: () => (cache.preparation ??= preparations?.begin(RADIUS_FACTOR)),
    record: (result) => results.set(plane.id, result),
  });
}

async function awaitGeometry(cache: PetDiscoveryCache, work: Promise<void>): Promise<void> {
  cache.pending = work;
  try {
    await work;
    if (!cache.preparation?.current()) throw discoveryRetired();
    if (cache.pending === work) cache.pending = undefined;
  } catch (error) {
    if (cache.pending !== work) return;
    const isFault = !isAbortError(error) && cache.preparation?.current();
    interruptDiscovery(cache);
    if (!isFault) return;
    cache.failed = error;
    notify(() => cache.preparations?.hooks.onError?.(error));
  }
}

export function advanceDiscovery(
  cache: PetDiscoveryCache,
  { planes, complete }: SceneActivityState,
) {
  const isIdle = cache.index >= planes.length && !cache.preparation;
  if (isIdle || cache.pending || cache.failed !== undefined) return;
  if (!isOwned(cache.preparations?.hooks)) return;
  const end = performance.now() + SLICE_MS;
  for (let left = SLICE_STEPS; left > 0 && cache.index < planes.length; left -= 1) {
    cache.scan ??= beginPlane(cache, planes[cache.index]);
    const step = cache.scan.next();
    if (step.done) {
      if (step.value) cache.targets.push(step.value);
      cache.index += 1;
      cache.scan = undefined;
    } else if (step.value) return void awaitGeometry(cache, step.value);
    if (performance.now() >= end) break;
  }
  if (complete && cache.index >= planes.length) interruptDiscovery(cache);
}

export type PetActivityMap = ReturnType<typeof activityMap>;

/** What the scan and each pet's discovery have found, as plain data. */
function activityMap(
  state: SceneActivityState,
  caches: readonly (readonly [petId: string, PetDiscoveryCache])[],
) {
  const { revision, complete, objects, planes } = state;
  return {
    revision,
    complete,
    objects: objects.map(({ id, name, policy: { role, constraints }, status, reason, planes }) => {
      return { id, name, role, status, constraints, reason, planes };
    }),
    planes: planes.map(
      ({ id, objectId, policy, height, areaEstimate, normalY, bounds, source }) => {
        return {
          id,
          objectId,
          role: policy.role,
          height,
          area: areaEstimate,
          normalY,
          bounds,
          source,
        };
      },
    ),
    actors: caches.map(([id, { revision, index, results, targets }]) => ({
      id,
      revision,
      complete: complete && index >= planes.length,
      checkedPlanes: index,
      unavailable: planes
        .slice(0, index)
        .filter(({ id }) => !results.has(id))
        .map(({ id }) => ({ surfaceId: id, reason: "no-validated-roundtrip-for-this-body" })),
      targets,
      capabilities: Array.from(results.values(), (result) => ({ ...result, actorId: id })),
    })),
  };
}

/** Answers the same record for as long as nothing more is found. */
export function createActivityMapReader() {
  let last: { progress: string; map: PetActivityMap } | undefined;
  return (
    state: SceneActivityState,
    caches: readonly (readonly [petId: string, PetDiscoveryCache])[],
  ): PetActivityMap => {
    const progress = JSON.stringify([
      state.revision,
      state.complete,
      state.planes.length,
      state.objects.map(({ status }) => status),
      caches.map(([id, { revision, index, results }]) => [id, revision, index, results.size]),
    ]);
    if (last?.progress !== progress) last = { progress, map: activityMap(state, caches) };
    return last.map;
  };
}
