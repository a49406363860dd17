/** A pet in trouble backs away along its own track, and remembers where it could walk. */
import {
  groundDistance,
  isWithinStep,
  type PetPoint,
  pointAhead,
  segmentGap,
} from "../ground/ground-step.ts";
import { observe, walk } from "./conduct.ts";
import {
  MAX_RECOVERIES,
  type PetAutonomyMember as Member,
  type PetLine,
  type PetPlace,
  type PetWalkTask,
  SHORT_STEP,
} from "./member.ts";
import { path } from "./planning.ts";
import { canReverse, isAt, placeOf, positionOf } from "./senses.ts";

/** Metres. What is nearer than `NEAR` is the same place. */
export const NEAR = 0.08;
export const BRANCH_GAP = 0.15;
const MAX_RETREAT = 0.7;
/**
 * Just above `NEAR`, so that even the shortest retreat ends at what counts as another place.
 */
const LEAST_RETREAT = 0.09;
const RELEASE_DISTANCE = 0.5;
const MAX_EDGES = 64;
const MAX_JUNCTIONS = 32;

/** Whether a way of this length has got the pet anywhere. */
export const counts = (length: number) => length >= BRANCH_GAP - 1e-5;

/** How far a point lies behind the pet, and how far to either side. */
export function behind({ point, yaw }: PetPlace, { x, z }: PetPoint) {
  // At yaw 0 a pet looks along +z: a point 1 m further down z has `back` 1 and `side` 0. What lies
  // ahead has a negative `back`.
  const [dx, dz, sin, cos] = [x - point.x, z - point.z, Math.sin(yaw), Math.cos(yaw)];
  return { back: -(dx * sin + dz * cos), side: Math.abs(dx * cos - dz * sin) };
}

/** How far these known places lead straight back; 0 if they don't. */
export function reachBehind(place: PetPlace, known: readonly PetPoint[]): number {
  const backs = known
    .filter(({ y }) => isWithinStep(y, place.point.y))
    .map((point) => behind(place, point))
    .filter(({ back, side }) => back > NEAR && back <= 1 && side < 0.25)
    .map(({ back }) => back);
  // The farthest place counts, up to the limit: places 0.3 and 0.9 m back give 0.7. The 0 covers
  // an empty list.
  return Math.min(MAX_RETREAT, Math.max(0, ...backs));
}

/** From where the trouble began to where the last retreat ended. */
export const troubleLine = ({
  recoveryOrigin: from,
  recoveryResume: to,
}: Member): PetLine | undefined => from && to && { from, to };

function retreatLengths({ breadcrumbs }: Member, place: PetPlace): Iterable<number> {
  const reach = reachBehind(place, breadcrumbs);
  // The full reach first, then the least. With 0.5 m known these are 0.5 and 0.09; with 0.085 both
  // are the same, and the set keeps one.
  if (reach > 0) return new Set([reach, Math.min(reach, LEAST_RETREAT)]);
  const isHere = (crumb: PetPoint) =>
    groundDistance(crumb, place.point) <= NEAR && isWithinStep(crumb.y, place.point.y);
  // A pet that hasn't walked yet has no track to judge by, so it may try two lengths blindly. One
  // whose track leads elsewhere gets none.
  const isUntravelled = breadcrumbs.length <= 1 && breadcrumbs.every(isHere);
  return isUntravelled ? [0.3, LEAST_RETREAT] : [];
}

/** Answers whether the pet backs away. */
export async function recover(member: Member): Promise<boolean> {
  const place = placeOf(member);
  member.recoveryNeeded = false;
  // Counted before anything is tried, so a pet that can't back away uses up its attempts as well.
  member.recoveryAttempts += 1;
  // The first origin stays through all retreats of one trouble, until `releaseRecovery` clears it.
  member.recoveryOrigin ??= place?.point;
  if (!place || !canReverse(member)) return false;
  const { point, yaw } = place;
  for (const length of retreatLengths(member, place)) {
    // A negative length lies behind the pet, and `facing` keeps its heading, so it walks
    // backwards.
    const route = await path(member, pointAhead(point, yaw, -length), {
      facing: yaw,
      directOnly: true,
    });
    if (walk(member, route, "recovery")) return true;
  }
  return false;
}

export function finishRetreat(member: Member): void {
  // This completes the trouble line. From here on the pet looks for a way in short steps, and the
  // cursor of −1 makes roaming choose its first heading anew.
  member.recoveryResume = positionOf(member);
  member.routeFailures = 0;
  member.localLength = SHORT_STEP;
  member.maneuverCursor = -1;
  observe(member, 0.5);
}

function rememberJunctions(member: Member, { origin, points }: PetWalkTask): void {
  const junctions = member.traceJunctions;
  for (const point of [origin, ...points]) {
    const isSame = (known: PetPoint) =>
      groundDistance(known, point) <= 0.005 && Math.abs(known.y - point.y) <= 0.03;
    if (!junctions.some(isSame)) junctions.push(point);
  }
  // The newest junctions are kept, unlike the edges below, where a full list takes no more.
  member.traceJunctions = junctions.slice(-MAX_JUNCTIONS);
}

function hasLeftTrouble(member: Member, { exploration }: PetWalkTask, position: PetPoint): boolean {
  const isAway = [member.recoveryOrigin, member.recoveryResume].every(
    (point) => !point || groundDistance(point, position) > RELEASE_DISTANCE,
  );
  const line = troubleLine(member);
  // Half a metre from both ends is enough for any walk. A short exploring step may also do, if it
  // led at least 0.15 m from its start and as far from the whole trouble line.
  if (isAway || !line || !exploration) return isAway;
  return (
    exploration.length >= BRANCH_GAP &&
    counts(groundDistance(exploration.start, position)) &&
    counts(segmentGap(position, line.from, line.to))
  );
}

export function releaseRecovery(member: Member): void {
  member.recoveryAttempts = 0;
  member.recoveryOrigin = member.recoveryResume = member.egressCredit = undefined;
  member.egressSpent = false;
}

function rememberTrace(member: Member, { origin, points }: PetWalkTask, to: PetPoint): void {
  // Only the last leg of the walk is kept, or the whole of it if it had a single point.
  const from = points.at(-2) ?? origin;
  if (!counts(groundDistance(from, to))) return;
  const edges = member.traceEdges;
  const middle = { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2, z: (from.z + to.z) / 2 };
  const covers = (edge: PetLine, point: PetPoint) =>
    [edge.from, edge.to].every(({ y }) => isWithinStep(y, point.y)) &&
    segmentGap(point, edge.from, edge.to) <= NEAR;
  // Each of the three points may be covered by another edge. The middle one reveals a leg that
  // joins two known edges over new ground.
  const isCovered = [from, middle, to].every((point) => edges.some((edge) => covers(edge, point)));
  if (!isCovered && edges.length < MAX_EDGES) edges.push({ from, to });

  const line = troubleLine(member);
  const mayLeave = member.recoveryAttempts >= MAX_RECOVERIES && !member.egressSpent;
  // Once the retreats are used up, a walk that ends off the trouble line earns the pet an egress,
  // even if its edge was known already.
  if (mayLeave && line && segmentGap(to, line.from, line.to) > NEAR)
    member.egressCredit = { from, to, token: edges.length };
}

/** What a forward walk that has arrived teaches, and whether it ends the trouble. */
export function learnFromWalk(member: Member, task: PetWalkTask, position: PetPoint): void {
  const isComplete = isAt(position, task.goal) && counts(groundDistance(task.origin, position));
  if (isComplete) {
    member.storyNavigation = undefined;
    rememberJunctions(member, task);
  }
  // Without an origin this also clears attempts left over. It must come before the trace:
  // releasing afterwards would wipe out the credit just given.
  if (!member.recoveryOrigin || (isComplete && hasLeftTrouble(member, task, position)))
    releaseRecovery(member);
  if (isComplete && member.mode === "auto" && task.arrival === "observe")
    rememberTrace(member, task, position);
}
