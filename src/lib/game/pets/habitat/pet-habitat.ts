/** The door of this folder: where in a room a pet can stand, turn, lie and jump. */
import type { PetChoice } from "../catalog/pet-catalog.ts";
import type { PetPoint } from "../ground/ground-step.ts";
import type { PetJumpPlan } from "../ground/jump-arc.ts";
import { REFERENCE_HEIGHT, sizeOfHeight } from "../ground/pet-size.ts";
import type { PetFootprintProfile } from "../model/footprint.ts";
import { clear, poseFits, supportedHeight } from "./body-model.ts";
import {
  type ContactPreparations,
  createContactPreparations,
  type PetContactPreparation,
} from "./contact-preparation.ts";
import { createFreeSpace } from "./free-space.ts";
import type { Ground } from "./ground.ts";
import { createGroundTiles } from "./ground-tiles.ts";
import { candidateJump, canJump, provedJump } from "./jump-planner.ts";
import type { PetGeometry, PetGeometryPreparation } from "./pet-geometry.ts";
import type { PetSurface } from "./plane-discovery.ts";
import type { SceneActivity } from "./scene-activity-policy.ts";
import { createSceneActivitySurfaces } from "./scene-activity-surfaces.ts";
import type { SceneObjectHint } from "./scene-objects.ts";
import {
  advanceDiscovery,
  createActivityMapReader,
  interruptDiscovery,
  type PetActivityMap,
  type PetDiscoveryCache,
} from "./surface-discovery.ts";

/** The height near `y` at which a pet stands, or with `turn` can turn; null where it can't. */
export type PetContact = (
  x: number,
  z: number,
  y: number,
  yaw: number,
  size?: number,
  profile?: PetFootprintProfile | null,
  turn?: boolean,
) => number | null;

export interface PetAutonomyEnvironment {
  /** Those found so far; each call looks a little further. Throws when its preparation is retired. */
  surfaces(petId: string): readonly PetSurface[];
  /** `supportId` is the plane to land on, and absent for a jump down. */
  planJump(petId: string, from: PetPoint, to: PetPoint, supportId?: string): PetJumpPlan | null;
  pathPreparation?(): PetContactPreparation;
  retireActor(petId: string): void;
  activitiesAt(petId: string, point: PetPoint, yaw: number): SceneActivity[];
  random?(): number;
}

export interface PetHabitat {
  contact: PetContact;
  canOccupy(point: PetPoint, yaw: number, size: number): boolean;
  autonomy: PetAutonomyEnvironment;
  /** The same record until more is found. */
  getActivityMap(): PetActivityMap;
  /** Drops all waiting for geometry. What was found stays. */
  cancelPreparation(): void;
  dispose(): void;
}

export interface PetHabitatOptions {
  surfacePreparation?: PetGeometryPreparation;
  pathPreparation?: PetGeometryPreparation;
}

const PATH_RADIUS_FACTOR = 0.45;

function createEnvironment(
  ground: Ground,
  choices: readonly PetChoice[],
  caches: Map<string, PetDiscoveryCache>,
  preparations?: ContactPreparations,
): PetAutonomyEnvironment {
  const { geometry, scanner } = ground;
  const choiceOf = (petId: string) => choices.find(({ id }) => id === petId);

  function retireActor(petId: string): void {
    const cache = caches.get(petId);
    caches.delete(petId);
    if (cache && ![...caches.values()].includes(cache)) interruptDiscovery(cache);
  }

  function cacheOf(pet: PetChoice, revision: number): PetDiscoveryCache {
    const known = caches.get(pet.id);
    if (known?.revision === revision) return known;
    retireActor(pet.id);
    // What one cat can jump onto, all can. Where the geometry has failed one, the next asks again.
    const ofTwin = [...caches.values()].find(
      (each) =>
        each.revision === revision &&
        each.failed === undefined &&
        each.pet.species === pet.species &&
        each.pet.height === pet.height,
    );
    const cache = ofTwin ?? {
      ground,
      preparations,
      pet,
      revision,
      index: 0,
      targets: [],
      results: new Map(),
    };
    caches.set(pet.id, cache);
    return cache;
  }

  return {
    surfaces: (petId) =>
      geometry.batch(() => {
        const state = scanner.advance(1, 10);
        const pet = choiceOf(petId);
        if (!pet || !canJump(pet)) return [];
        const cache = cacheOf(pet, state.revision);
        advanceDiscovery(cache, state);
        return cache.targets;
      }),
    planJump: (petId, from, to, supportId) =>
      geometry.batch(() => {
        const pet = choiceOf(petId);
        const plan = pet && candidateJump(ground, pet, from, to, supportId);
        return plan ? provedJump(ground, plan) : null;
      }),
    pathPreparation: preparations && (() => preparations.begin(PATH_RADIUS_FACTOR)),
    retireActor,
    activitiesAt: (petId, point, yaw) =>
      geometry.batch(() => {
        const body = {
          point,
          yaw,
          size: sizeOfHeight(choiceOf(petId)?.height ?? REFERENCE_HEIGHT),
        };
        const poses = (["sit", "rest"] as const).filter((pose) => poseFits(ground, body, pose));
        return ["stand", "look", ...poses];
      }),
  };
}

export function createPetHabitat(
  geometry: PetGeometry,
  furniture: readonly SceneObjectHint[],
  boundary: Ground["boundary"],
  choices: readonly PetChoice[],
  { surfacePreparation, pathPreparation }: PetHabitatOptions = {},
): PetHabitat {
  const hints = furniture.map((hint) => ({
    provenance: { source: "matched-manifest", verified: true, reference: hint.id },
    ...hint,
  }));
  const scanner = createSceneActivitySurfaces(geometry, hints, surfacePreparation);
  const ground: Ground = {
    geometry,
    tiles: createGroundTiles(geometry),
    freeSpace: createFreeSpace(geometry),
    scanner,
    boundary,
  };
  const preparations = pathPreparation && createContactPreparations(geometry, pathPreparation);
  /** By pet id. Pets of one kind and size share theirs. */
  const caches = new Map<string, PetDiscoveryCache>();
  const readActivityMap = createActivityMapReader();

  function cancelPreparation(): void {
    scanner.cancelPreparation();
    preparations?.disposeAll();
    for (const cache of caches.values()) interruptDiscovery(cache);
  }

  return {
    contact: (x, z, y, yaw, size = 1, profile = null, turn = false) =>
      geometry.batch(() =>
        supportedHeight(ground, { point: { x, y, z }, yaw, size, profile }, turn),
      ),
    canOccupy: (point, yaw, size) => geometry.batch(() => clear(ground, { point, yaw, size })),
    autonomy: createEnvironment(ground, choices, caches, preparations),
    getActivityMap: () => readActivityMap(scanner.getState(), [...caches]),
    cancelPreparation,
    dispose(): void {
      scanner.dispose();
      cancelPreparation();
    },
  };
}
