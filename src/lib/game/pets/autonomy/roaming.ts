/** Where a free pet goes: far and anywhere while all is well, and in short steps after trouble. */
import type { PetGait } from "../actor/pet-actor.ts";
import {
  groundDistance,
  type PetPoint,
  petTurnDelta,
  pointAhead,
  segmentGap,
} from "../ground/ground-step.ts";
import { sizeOfHeight } from "../ground/pet-size.ts";
import { validPetFootprint } from "../model/footprint.ts";
import { markExploration, walk } from "./conduct.ts";
import {
  type PetAutonomyMember as Member,
  type PetArrival,
  type PetPlace,
  SHORT_STEP,
} from "./member.ts";
import { path } from "./planning.ts";
import {
  after,
  between,
  canReverse,
  clearOfOthers,
  cycleAt,
  draw,
  fanOf,
  fullMask,
  hasNativeFootprint,
  owedRoaming,
  placeOf,
  samePlace,
} from "./senses.ts";

const MAX_PROPOSALS = 8;
const MAX_SEARCHES = 2;
/** The golden angle: no two far proposals of one call lie close together. */
const FAR_TURN = 2.39996;
/**
 * Metres. A far goal lies between `least` and the value for the gait.
 */
const FAR_LENGTH = { least: 1.1, walk: 2.1, run: 2.6 };
const FAILURE_SECONDS = 30;
const MAX_FAILURES = 16;

/** One call's search for a goal. */
interface Outing {
  gait: PetGait;
  /** A random heading. */
  phase: number;
  startsShort: boolean;
  /**
   * `searches` counts every search of this call, `localSearches` only the local ones that failed.
   */
  searches: number;
  localSearches: number;
  /**
   * Cursor and length of each local proposal. It holds for the whole call, even when the round in
   * the cycle starts over.
   */
  proposed: Set<string>;
}

interface Proposal {
  heading: number;
  length: number;
  /** In the fan; only a local step has one. */
  cursor?: number;
}

/** 1 for a point away from where the pet has walked, 0 on its own track. */
function novelty({ breadcrumbs }: Member, point: PetPoint, length: number): number {
  // Each crumb is joined to the next, so the track counts as a line. One at another height counts
  // as far away. With a length of 1 and the track 0.25 m off the answer is 0.25; without crumbs it
  // is 1.
  const gaps = breadcrumbs.map((crumb, at) =>
    Math.abs(crumb.y - point.y) <= 0.12
      ? segmentGap(point, crumb, breadcrumbs[at + 1] ?? crumb)
      : length,
  );
  return Math.min(length, ...gaps) / length;
}

/**
 * A failure counts against steps as long or longer: what stopped a short one stops those too, but
 * a long one that failed says nothing about a shorter.
 */
const failuresToward = (
  { localFailures }: Member,
  point: PetPoint,
  heading: number,
  length: number,
) =>
  localFailures.filter(
    (failure) =>
      groundDistance(failure.point, point) <= 0.3 &&
      Math.abs(petTurnDelta(failure.yaw, heading)) < 0.075 &&
      failure.length <= length + 0.01,
  ).length;

function rememberFailure(member: Member, point: PetPoint, yaw: number, length: number): void {
  const failure = { point, yaw, length, until: after(member, FAILURE_SECONDS) };
  member.localFailures = [...member.localFailures, failure].slice(-MAX_FAILURES);
}

/** A pet that has tried every short step from one place owes no more roaming. */
function noteShortStep(member: Member, place: PetPlace, bit: number): void {
  const owed = owedRoaming(member);
  if (!owed) return;
  // Headings seen from another place prove nothing here, so the count starts over.
  if (!samePlace(owed, place)) Object.assign(owed, place, { shortSeen: 0 });
  owed.shortSeen |= bit;
  if (owed.shortSeen === fullMask(member)) member.storyNavigation = undefined;
}

/** The best heading of the fan that wasn't proposed from here yet. */
function nextInCycle(member: Member, outing: Outing, place: PetPlace): Proposal | undefined {
  const { localLength: length, generation } = member;
  const cycle = cycleAt(member, place) ?? {
    ...place,
    generation,
    short: 0,
    long: 0,
    shortTried: 0,
  };
  member.directionCycle = cycle;
  // Short and long steps have a round each, as a heading closed to one may be open to the other.
  const range = length > SHORT_STEP + 1e-5 ? "long" : "short";
  // Once all headings had their turn they are free again, though not those that this call has
  // already proposed.
  if (cycle[range] === fullMask(member)) cycle[range] = 0;
  const [best] = fanOf(member)
    .map((offset, cursor) => {
      const heading = place.yaw + offset;
      const target = pointAhead(place.point, heading, length);
      // After a failed local search new ground no longer counts, and the smallest turn wins.
      const lure = outing.localSearches ? 0 : novelty(member, target, length);
      const failures = failuresToward(member, place.point, heading, length);
      // New ground at a turn of 1 radian scores 0.92. One remembered failure makes that −1.08, so
      // it falls behind headings that haven't failed.
      return { heading, length, cursor, score: lure - 0.08 * Math.abs(offset) - 2 * failures };
    })
    .filter(
      ({ cursor }) =>
        !(cycle[range] & (1 << cursor)) && !outing.proposed.has(`${cursor},${length}`),
    )
    .sort((a, b) => b.score - a.score);
  if (!best) return undefined;
  const bit = 1 << best.cursor;
  outing.proposed.add(`${best.cursor},${length}`);
  // Marked when proposed, not when it fails, so a heading barred by another pet also waits for the
  // next round.
  cycle[range] |= bit;
  if (range === "short") {
    // Unlike `short`, this isn't emptied when a round is full: it holds all that was tried in this
    // cycle.
    cycle.shortTried |= bit;
    noteShortStep(member, place, bit);
  }
  return best;
}

function proposeLocal(member: Member, outing: Outing, place: PetPlace): Proposal | undefined {
  const fan = fanOf(member);
  // Starts with the heading of the fan nearest to the random one, so that pets don't all begin on
  // the same side.
  if (member.maneuverCursor < 0) {
    const turns = fan.map((offset) => Math.abs(petTurnDelta(place.yaw + offset, outing.phase)));
    member.maneuverCursor = turns.indexOf(Math.min(...turns));
  }
  if (hasNativeFootprint(member)) return nextInCycle(member, outing, place);
  const { maneuverCursor: cursor, localLength: length } = member;
  // The cursor may run past the end of the fan, and wraps round here.
  return { heading: place.yaw + fan[cursor % fan.length], length, cursor };
}

function propose(member: Member, outing: Outing, place: PetPlace, index: number) {
  // Old failures go first, as a single one left is enough to keep a pet with a native footprint to
  // local steps.
  member.localFailures = member.localFailures.filter(({ until }) => until > member.autonomy.clock);
  const remembersTrouble = member.recoveryResume !== undefined || member.localFailures.length > 0;
  const isLocal =
    outing.startsShort ||
    outing.searches > 0 ||
    member.routeFailures > 0 ||
    (hasNativeFootprint(member) && remembersTrouble);
  if (isLocal) return proposeLocal(member, outing, place);
  const length = between(member, FAR_LENGTH.least, FAR_LENGTH[outing.gait]);
  // `index` also grows when a goal was taken by another pet, so each far proposal has a new
  // heading.
  const far: Proposal = { heading: outing.phase + index * FAR_TURN, length };
  return far;
}

async function findRoute(member: Member, outing: Outing, { point }: PetPlace, proposal: Proposal) {
  const { heading, length, cursor } = proposal;
  const target = pointAhead(point, heading, length);
  if (!clearOfOthers(member, target)) {
    // Another pet in the way costs a proposal but no search. A far goal has no cursor to move on.
    if (cursor !== undefined) member.maneuverCursor = cursor + 1;
    return undefined;
  }
  const directOnly = cursor !== undefined && hasNativeFootprint(member);
  const route = await path(member, target, { reversible: !canReverse(member), directOnly });
  outing.searches += 1;
  if (route || cursor === undefined) return route;
  outing.localSearches += 1;
  // Only a straight step tells something about its heading; a route that may bend doesn't.
  if (directOnly) rememberFailure(member, point, heading, length);
  // A longer step that failed is first made shorter, with the cursor left where it is. Only a
  // short one moves on to the next heading.
  if (length > SHORT_STEP) member.localLength = SHORT_STEP;
  else member.maneuverCursor = cursor + 1;
  return undefined;
}

function beginOuting(member: Member, gait: PetGait): Outing {
  const { choice, actor } = member;
  // The first outing of such a pet begins with local steps; once it has made a search, this no
  // longer applies.
  const startsShort =
    member.pathSearches === 0 &&
    choice.motionLibrary === "dog-basic" &&
    validPetFootprint(actor.getFootprintProfile(), sizeOfHeight(choice.height));
  const phase = draw(member) * 2 * Math.PI;
  return { gait, phase, startsShort, searches: 0, localSearches: 0, proposed: new Set() };
}

/** Answers whether the pet sets out. */
export async function randomRoute(
  member: Member,
  gait: PetGait = "walk",
  arrival: PetArrival = "observe",
) {
  const owed = arrival === "observe" ? owedRoaming(member) : undefined;
  // Paid before a route is sought, so an outing that comes to nothing counts too.
  if (owed && --owed.remaining <= 0) member.storyNavigation = undefined;
  const outing = beginOuting(member, gait);
  // Two limits: at most two searches, which take many frames, and eight proposals, as those barred
  // by other pets cost no search.
  for (let index = 0; index < MAX_PROPOSALS && outing.searches < MAX_SEARCHES; index += 1) {
    // Read anew each time, because frames pass during a search.
    const place = placeOf(member);
    const proposal = place && propose(member, outing, place, index);
    if (!place || !proposal) break;
    const route = await findRoute(member, outing, place, proposal);
    if (!route) continue;
    const started = walk(member, route, arrival, gait);
    // The length marks the walk as a local step, by which recovery later judges whether the pet
    // has left its trouble.
    if (started && proposal.cursor !== undefined) markExploration(member, proposal.length);
    // A route whose walk doesn't start ends the call; no further heading is tried.
    return started;
  }
  return false;
}
