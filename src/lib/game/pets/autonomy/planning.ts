/** Path searches, which a decision waits for while the frames advance them. */
import { copyPoint, finitePetPoint, isWithinStep, type PetPoint } from "../ground/ground-step.ts";
import { sizeOfHeight } from "../ground/pet-size.ts";
import {
  createPetPathSearch,
  createWayOutSearch,
  type PetPathOptions,
  type PetPathResult,
  type PetPathSearch,
  type PetPose,
  type WayOut,
} from "../paths/path-search.ts";
import { planningCancelled } from "./conduct.ts";
import type { PetAutonomyMember as Member, PetLine } from "./member.ts";
import {
  after,
  canReverse,
  clearOfOthers,
  hasNativeFootprint,
  positionOf,
  whileCurrent,
} from "./senses.ts";

const STEP_MS = 2;
/** How long a search may take, and its contact queries in a frame. A way out is the last resort. */
const PACE = {
  path: { seconds: 6, queries: 12 },
  wayOut: { seconds: 12, queries: 36 },
  wayTo: { seconds: 6, queries: 36 },
};

type Route<Point = PetPoint> = Promise<Point[] | undefined>;

/**
 * Taken when a search begins: the yaw is that of this moment and doesn't follow the pet.
 */
const bodyOf = (member: Member) => ({
  size: sizeOfHeight(member.choice.height),
  initialYaw: member.actor.getState().yaw,
  nativeFootprint: hasNativeFootprint(member),
  preparation: member.autonomy.environment.pathPreparation?.(),
});

/**
 * Parks the search on the member and waits. The frames settle it: `advancePlanning` with a result
 * or an error, `expirePlanning` when its time is up.
 */
async function awaitRoute<Point extends PetPoint>(
  member: Member,
  search: PetPathSearch<Point>,
  { from, to }: PetLine,
  { seconds, queries }: (typeof PACE)["path"],
): Route<Point> {
  // Counted at the start, so failed searches count too. Roaming takes 0 here to mean that the pet
  // hasn't searched yet.
  member.pathSearches += 1;
  member.lastPath = { status: "planning", from: copyPoint(from), target: copyPoint(to) };
  // Taken before the wait and asked after it, as the pet may have been given something else to do
  // meanwhile.
  const isCurrent = whileCurrent(member);
  const route = await new Promise<Point[] | undefined>((resolve, reject) => {
    const settle = (found?: PetPoint[]) => resolve(found as Point[] | undefined);
    // This is time on the room's clock, which moves at most 0.1 seconds a frame, so the 6 seconds
    // of a plain path last about 60 frames or more.
    const end = after(member, seconds);
    member.planning = { search, queries, end, resolve: settle, reject };
  });
  // Thrown and not answered with `undefined`, which means that there is no way: callers would go
  // on and try the next heading.
  if (!isCurrent()) throw planningCancelled();
  return route;
}

/** Fails with an `AbortError` when the pet is called off meanwhile, so callers needn't ask. */
export async function pathFrom(
  member: Member,
  from: PetPoint,
  to: PetPoint,
  extra: PetPathOptions = {},
): Route {
  // Without a search here, `pathSearches` and `lastPath` keep their values.
  if (!finitePetPoint(from) || !clearOfOthers(member, to)) return undefined;
  const options = { ...bodyOf(member), ...extra };
  const search = createPetPathSearch(from, to, member.contact, options);
  return awaitRoute(member, search, { from, to }, PACE.path);
}

/** From where the pet stands. */
export async function path(member: Member, to: PetPoint, extra?: PetPathOptions): Route {
  const from = positionOf(member);
  return from && pathFrom(member, from, to, extra);
}

export async function planWayOut(
  member: Member,
  wayOut: Pick<WayOut, "from" | "distance">,
): Route<PetPose> {
  const from = positionOf(member);
  if (!from) return undefined;
  const goal = { ...wayOut, forwardOnly: !canReverse(member) };
  const search = createWayOutSearch(from, goal, member.contact, bodyOf(member));
  // `to` serves the report in `lastPath` only: it is the place to get away from, and the goal
  // itself is in `goal`.
  return awaitRoute(member, search, { from, to: wayOut.from }, PACE.wayOut);
}

/** For a place to which no plain route was found. To one beyond a step there is no other either. */
export async function planWayTo(member: Member, to: PetPoint): Route<PetPose> {
  const from = positionOf(member);
  if (!from || !isWithinStep(to.y, from.y) || !clearOfOthers(member, to)) return undefined;
  const goal = { to, forwardOnly: !canReverse(member) };
  const search = createWayOutSearch(from, goal, member.contact, bodyOf(member));
  return awaitRoute(member, search, { from, to }, PACE.wayTo);
}

/**
 * Takes the search off the member before anyone settles it, so it is disposed of and answered
 * once.
 */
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
  // The spread keeps `from` and `target` of the search. An expired one brings no counts, so these
  // become undefined.
  member.lastPath = { ...member.lastPath, status, queries, expanded };
  // Both failures resolve to `undefined` below; the reason is what tells them apart.
  if (status !== "reachable") member.reason = status === "budget" ? "path-budget" : "no-path";
  takePlanning(member)?.resolve(status === "reachable" ? points : undefined);
}

export function expirePlanning(member: Member): void {
  const { planning, autonomy } = member;
  if (planning && autonomy.clock > planning.end) finishPlanning(member, { status: "budget" });
}

export function advancePlanning(member: Member): void {
  const { planning } = member;
  try {
    // No result means that the search isn't done: it stays parked until this pet's next turn.
    const result = planning?.search.advance(STEP_MS, planning.queries);
    if (result) finishPlanning(member, result);
  } catch (error) {
    // The error reaches whoever awaits the route, not the frame loop, which goes on with the other
    // pets.
    takePlanning(member)?.reject(error instanceof Error ? error : new Error("Path query failed"));
  }
}
