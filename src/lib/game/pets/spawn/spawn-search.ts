/** Finds where a new pet stands, in slices short enough for frames to go on, and within a budget. */
import { Box3, Vector3 } from "three";
import { abortError } from "../../../abort.ts";
import { yieldToTimers } from "../../../yielding.ts";
import { finitePetPoint, groundDistance } from "../ground/ground-step.ts";
import {
  awayFrom,
  checkContact,
  findSpawn,
  ringsAround,
  type SpawnPlace,
  type Stance,
  type StanceSearch,
} from "./stances.ts";

/** The selection for which the room is asked to work. */
export interface PetSelectionOwner {
  signal: AbortSignal;
  current(): boolean;
}

export interface PetSpawnOptions {
  /** Skips the rings around the anchor, and lets the pet stand close to it. */
  allowHumanOverlap?: boolean;
  spawnCandidates?(owner: PetSelectionOwner): Promise<readonly Vector3[]>;
  /** A centre to search around when no proposal serves. */
  spawnAnchor?(owner: PetSelectionOwner): Promise<Vector3 | null | undefined>;
  /** Announces the next contact query, which waits for a promise that this returns. */
  prepareContact?(point: Vector3, yaw: number, size: number, owner: PetSelectionOwner): unknown;
}

export interface PetSpawnAdmission {
  checks: number;
  /** Those spent after the first stance that would have done. */
  preferenceChecks: number;
  preferred: boolean;
  fallback: boolean;
}

export interface SpawnSearch extends StanceSearch {
  readonly options: PetSpawnOptions;
  readonly owner: PetSelectionOwner;
  /** Steps left for all phases together. */
  readonly budget: { left: number };
}

const SLICE_STEPS = 12;
const SLICE_MS = 4;
const PHASE_STEPS = 1024;
const SEARCH_STEPS = 2048;
const FINAL_CHECKS = 2;
const PREFERENCE_CHECKS = 190;
const MAX_CANDIDATES = 128;

export function createSpawnSearch(
  given: Pick<SpawnSearch, "contact" | "size" | "hasProfile" | "options" | "owner">,
): SpawnSearch {
  return {
    ...given,
    budget: { left: SEARCH_STEPS - (given.hasProfile ? FINAL_CHECKS : 0) },
    spawnChecks: 0,
    weakSpawn: null,
    preferenceStart: -1,
    spawnPreferred: false,
    preferenceCenter: null,
  };
}

export function checkSpawnOwner(owner: PetSelectionOwner): void {
  if (!owner.current()) throw abortError("宠物出生准备已取消");
}

const preferenceChecks = ({ weakSpawn, spawnChecks, preferenceStart }: SpawnSearch) =>
  weakSpawn ? spawnChecks - preferenceStart : 0;

async function announce({ options, size, owner }: SpawnSearch, { point, yaw }: Stance) {
  await options.prepareContact?.(point, yaw, size, owner);
  checkSpawnOwner(owner);
}

/** The running slice. It spans phases, most of which take only a few steps. */
function createSlices(owner: PetSelectionOwner) {
  let steps = 0;
  let started = performance.now();
  return async () => {
    steps += 1;
    if (steps < SLICE_STEPS && performance.now() - started < SLICE_MS) return;
    await yieldToTimers();
    checkSpawnOwner(owner);
    steps = 0;
    started = performance.now();
  };
}

type Phase = (places: SpawnPlace[], budget?: SpawnSearch["budget"]) => Promise<Stance | null>;

function createSearchPhase(search: SpawnSearch): Phase {
  const endStep = createSlices(search.owner);
  return async (places, budget = search.budget) => {
    const steps = findSpawn(search, places);
    for (let taken = 0; taken < PHASE_STEPS && budget.left > 0; taken += 1) {
      if (preferenceChecks(search) >= PREFERENCE_CHECKS) return search.weakSpawn;
      budget.left -= 1;
      const step = steps.next();
      if (step.done) return step.value;
      await announce(search, step.value);
      await endStep();
    }
    return null;
  };
}

/** The proposed order in turns with the best: far inside all proposals, and near what has worked. */
function rankRemaining(untried: Vector3[], { min, max }: Box3, known: Vector3): Vector3[] {
  const score = (point: Vector3) =>
    Math.min(point.x - min.x, max.x - point.x, point.z - min.z, max.z - point.z) -
    groundDistance(point, known);
  const best = [...untried].sort((a, b) => score(b) - score(a));
  return [...new Set(untried.flatMap((point, at) => [point, best[at]]))];
}

async function searchCandidates(search: SpawnSearch, tryAt: (point: Vector3) => ReturnType<Phase>) {
  const proposed = (await search.options.spawnCandidates?.(search.owner)) ?? [];
  checkSpawnOwner(search.owner);
  let untried = proposed
    .slice(0, MAX_CANDIDATES)
    .filter((point) => point?.isVector3 && finitePetPoint(point));
  if (!untried.length) return null;
  const bounds = new Box3().setFromPoints(untried);
  search.preferenceCenter = bounds.getCenter(new Vector3()).setY(0);
  let isRanked = false;
  while (untried.length && search.budget.left > 0) {
    if (search.weakSpawn && !isRanked) {
      untried = rankRemaining(untried, bounds, search.weakSpawn.point);
      isRanked = true;
    }
    const stance = await tryAt(untried.shift()!);
    if (stance) return stance;
  }
  return null;
}

/** Tries the rings around the anchor, then the room's proposals, then its fallback centre. */
export async function searchSpawn(search: SpawnSearch, anchor: Vector3): Promise<Stance | null> {
  const { options, owner } = search;
  const searchPhase = createSearchPhase(search);
  const allowed = (places: SpawnPlace[]) =>
    options.allowHumanOverlap ? places : awayFrom(anchor, places);

  if (!options.allowHumanOverlap) {
    const budget = search.hasProfile ? search.budget : { left: PHASE_STEPS };
    const near = await searchPhase(ringsAround(anchor), budget);
    if (near) return near;
  }
  const proposed = await searchCandidates(search, (at) => searchPhase(allowed([{ at, angle: 0 }])));
  if (proposed) return proposed;

  const centre = await options.spawnAnchor?.(owner);
  checkSpawnOwner(owner);
  const isNew =
    centre &&
    finitePetPoint(centre) &&
    (options.allowHumanOverlap || centre.distanceToSquared(anchor) > 1e-8);
  if (!isNew) return search.weakSpawn;
  return (
    (await searchPhase(allowed([{ at: centre, angle: 0 }, ...ringsAround(centre)]))) ??
    search.weakSpawn
  );
}

/** Asks once more, because the room may have changed while the model was warmed up. */
export async function confirmSpawn(search: SpawnSearch, chosen: Stance): Promise<Stance | null> {
  if (!search.hasProfile) return chosen;
  for (const stance of new Set([chosen, search.weakSpawn ?? chosen])) {
    await announce(search, stance);
    const y = checkContact(search, stance.point, stance.yaw);
    if (y !== null) return { point: stance.point.clone().setY(y), yaw: stance.yaw };
    search.spawnPreferred = false;
  }
  return null;
}

export function spawnAdmission(search: SpawnSearch): PetSpawnAdmission {
  return {
    checks: search.spawnChecks,
    preferenceChecks: preferenceChecks(search),
    preferred: search.spawnPreferred,
    fallback: search.weakSpawn !== null && !search.spawnPreferred,
  };
}
