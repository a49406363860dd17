/** Path searches, which a decision waits for while the frames advance them. */
import { copyPoint, finitePetPoint, HIGHEST_STEP, type PetPoint } from "../ground/ground-step.ts";
import { sizeOfHeight } from "../ground/pet-size.ts";
import {
  createPetPathSearch,
  type PetPathOptions,
  type PetPathResult,
} from "../paths/path-search.ts";
import { planningCancelled } from "./conduct.ts";
import type { PetAutonomyMember as Member } from "./member.ts";
import { clearOfOthers, hasNativeFootprint, positionOf, whileCurrent } from "./senses.ts";

const MAX_SEARCH_SECONDS = 6;
const STEP = { ms: 2, queries: 12 };

type Route = Promise<PetPoint[] | undefined>;

/** Fails with an `AbortError` when the pet is called off meanwhile, so callers needn't ask. */
export async function pathFrom(
  member: Member,
  from: PetPoint,
  to: PetPoint,
  extra: PetPathOptions = {},
): Route {
  if (!finitePetPoint(from) || !clearOfOthers(member, to)) return undefined;
  const { environment, clock } = member.autonomy;
  member.pathSearches += 1;
  member.lastPath = { status: "planning", from: copyPoint(from), target: copyPoint(to) };
  const search = createPetPathSearch(from, to, member.contact, {
    size: sizeOfHeight(member.choice.height),
    initialYaw: member.actor.getState().yaw,
    nativeFootprint: hasNativeFootprint(member),
    highestStep: HIGHEST_STEP,
    ...extra,
    preparation: environment.pathPreparation?.(),
  });
  const isCurrent = whileCurrent(member);
  const route = await new Promise<PetPoint[] | undefined>((resolve, reject) => {
    member.planning = { search, started: clock, resolve, reject };
  });
  if (!isCurrent()) throw planningCancelled();
  return route;
}

/** From where the pet stands. */
export async function path(member: Member, to: PetPoint, extra?: PetPathOptions): Route {
  const from = positionOf(member);
  return from && pathFrom(member, from, to, extra);
}

function takePlanning(member: Member) {
  const { planning } = member;
  member.planning = undefined;
  planning?.search.dispose();
  return planning;
}

function finishPlanning(
  member: Member,
  result: Pick<PetPathResult, "status"> & Partial<PetPathResult>,
) {
  const { status, queries, expanded, points } = result;
  member.lastPath = { ...member.lastPath, status, queries, expanded };
  if (status !== "reachable") member.reason = status === "budget" ? "path-budget" : "no-path";
  takePlanning(member)?.resolve(status === "reachable" ? points : undefined);
}

export function expirePlanning(member: Member): void {
  const { planning, autonomy } = member;
  if (planning && autonomy.clock - planning.started > MAX_SEARCH_SECONDS)
    finishPlanning(member, { status: "budget" });
}

export function advancePlanning(member: Member): void {
  try {
    const result = member.planning?.search.advance(STEP.ms, STEP.queries);
    if (result) finishPlanning(member, result);
  } catch (error) {
    takePlanning(member)?.reject(error instanceof Error ? error : new Error("Path query failed"));
  }
}
