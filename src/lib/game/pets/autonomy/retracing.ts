/**
 * For a pet that neither retreats nor an egress have freed. Whatever brought it here can be undone:
 * it goes back along its own track, edge by edge, until it has room to turn round.
 */
import { clamp } from "../../../numbers.ts";
import { groundDistance, type PetPoint, petTurnDelta, pointAhead } from "../ground/ground-step.ts";
import { bodiesMeet } from "../ground/pet-size.ts";
import { hold, stand, walk } from "./conduct.ts";
import { LONG_STEP, type PetAutonomyMember as Member, type PetPlace } from "./member.ts";
import { path } from "./planning.ts";
import { behind, NEAR, releaseRecovery } from "./recovery.ts";
import { GOAL_MARGIN, othersOf, placeOf } from "./senses.ts";

/** By then every heading of the fan has been tried, and an egress has had its chance. */
export const FAILURES_BEFORE_RETRACING = 12;
const MAX_EDGES = 64;
/** Metres after which the pet tries again to turn round. */
const MAX_STEP = 0.4;
const CROWD_MARGIN = MAX_STEP + NEAR + GOAL_MARGIN;
const WAIT_SECONDS = 2;
const MAX_WAITS = 8;
const TURN_SECONDS = 2.5;
const SAME_HEADING = 0.01;
const TURNS_ROUND = [0.97, -0.97, 0.75, -0.75].map((share) => share * Math.PI);

/** Notes where the pet stood whenever it moves on with another heading. */
export function noteTrack(member: Member, position: PetPoint): void {
  const { track, lastPosition } = member;
  member.lastPosition = position;
  if (member.surface) track.length = 0;
  else if (lastPosition && !member.retracing && groundDistance(lastPosition, position) > 0) {
    const { yaw } = member.actor.getState();
    if (isAlong(track.at(-1), yaw)) return;
    if (track.push({ point: lastPosition, yaw }) > MAX_EDGES) track.shift();
  }
}

const isAlong = (edge: PetPlace | undefined, yaw: number) =>
  edge !== undefined && Math.abs(petTurnDelta(edge.yaw, yaw)) <= SAME_HEADING;

function startAfresh(member: Member): void {
  releaseRecovery(member);
  member.retracing = member.recoveryNeeded = false;
  member.retry = undefined;
  member.localFailures = [];
  member.routeFailures = member.retraceWaits = 0;
}

async function turnRound(member: Member, { point, yaw }: PetPlace): Promise<boolean> {
  for (const turn of TURNS_ROUND) {
    const route = await path(member, pointAhead(point, yaw + turn, LONG_STEP), {
      directOnly: true,
    });
    if (walk(member, route, "observe")) return true;
  }
  return false;
}

/** Whether another pet stands, or is about to, where it may bar a step from here. */
const isCrowded = (member: Member, point: PetPoint) =>
  othersOf(member).some((other) =>
    [other.actor.getPosition(), other.reservation].some(
      (taken) =>
        taken && bodiesMeet(point, member.choice.height, taken, other.choice.height, CROWD_MARGIN),
    ),
  );

/** Pets move on, and the track is the only way out: it is kept, even when patience ends. */
function waitForRoom(member: Member): boolean {
  member.retraceWaits += 1;
  if (member.retraceWaits > MAX_WAITS) startAfresh(member);
  else hold(member, "egress-plan", WAIT_SECONDS);
  return true;
}

/** Turns to the edge's heading, or if it has that goes some way towards its start. */
async function undoEdge(
  member: Member,
  { point, yaw }: PetPlace,
  edge: PetPlace,
): Promise<boolean> {
  const { back } = behind({ point, yaw: edge.yaw }, edge.point);
  if (Math.abs(back) <= NEAR) return false;
  const length = Math.abs(back) > MAX_STEP + NEAR ? clamp(back, -MAX_STEP, MAX_STEP) : back;
  const route = await path(member, pointAhead(point, edge.yaw, -length), {
    facing: edge.yaw,
    directOnly: true,
  });
  if (!route) return isCrowded(member, point) && waitForRoom(member);
  if (isAlong(edge, yaw)) return walk(member, route, back > 0 ? "recovery" : "observe");
  stand(member, "egress-turn", TURN_SECONDS);
  member.actor.facePoint(pointAhead(point, edge.yaw, 1));
  return true;
}

/** One decision's share of the way back. */
export async function retrace(member: Member): Promise<void> {
  const { track } = member;
  const place = placeOf(member);
  const hasTurned = member.activity === "egress-turn";
  member.retracing = true;
  // A turn that the room refused would be asked for again and again.
  if (hasTurned && place && !isAlong(track.at(-1), place.yaw)) track.pop();
  hold(member, "egress-plan", 0);
  if (place && (hasTurned || !(await turnRound(member, place)))) {
    for (let edge = track.at(-1); edge; edge = track.at(-1)) {
      if (await undoEdge(member, place, edge)) return;
      track.pop();
    }
  }
  startAfresh(member);
}
