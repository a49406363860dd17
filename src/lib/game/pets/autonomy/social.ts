/** Two dogs meet: one comes over and barks, runs off, and the other goes after it. */
import { groundDistance, type PetPoint, pointAhead, yawToward } from "../ground/ground-step.ts";
import { clearPair, fail, hold, motion, observe, stand, walk } from "./conduct.ts";
import type { PetAutonomyMember as Member } from "./member.ts";
import { path } from "./planning.ts";
import { randomRoute } from "./roaming.ts";
import {
  after,
  bodySpacing,
  clearOfOthers,
  isPresent,
  othersOf,
  partnerOf,
  positionOf,
  whileCurrent,
} from "./senses.ts";

/** Metres. */
const NOTICE_DISTANCE = 4.8;
const GREETING_DISTANCE = { least: 1.05, most: 1.8 };

const isDog = ({ choice }: Member) => choice.species === "dog";
const isFree = ({ mode, task, partnerId }: Member) =>
  mode === "auto" && !task && partnerId === undefined;

export function endPair(member: Member): void {
  clearPair(member);
  observe(member);
}

function pair(leader: Member, follower: Member): void {
  const socialUntil = after(leader, 30);
  Object.assign(leader, { partnerId: follower.id, leader: true, socialUntil });
  Object.assign(follower, { partnerId: leader.id, leader: false, socialUntil });
  follower.actor.stopMotion();
  stand(follower, "social-wait", 20);
}

/** Answers whether the dog sets out to greet another. */
export async function beginSocial(member: Member): Promise<boolean> {
  const position = positionOf(member);
  if (!isDog(member) || !position) return false;
  const distanceTo = (other: Member) => groundDistance(position, positionOf(other) ?? position);
  const peers = othersOf(member)
    .filter((other) => isDog(other) && isFree(other) && !other.story && !other.surface)
    .sort((a, b) => distanceTo(a) - distanceTo(b));
  for (const peer of peers) {
    const there = positionOf(peer);
    if (!there || distanceTo(peer) > NOTICE_DISTANCE) continue;
    const gap = Math.max(GREETING_DISTANCE.least, bodySpacing(member, peer) + 0.25);
    const route = await path(member, pointAhead(there, yawToward(there, position), gap));
    if (!route || !isFree(peer) || peer.deciding || !isPresent(peer)) continue;
    pair(member, peer);
    return walk(member, route, "social");
  }
  return false;
}

export function greet(member: Member) {
  const partner = partnerOf(member);
  const [here, there] = [positionOf(member), partner && positionOf(partner)];
  if (
    partner?.mode !== "auto" ||
    !here ||
    !there ||
    groundDistance(here, there) > GREETING_DISTANCE.most
  )
    return fail(member, "partner-moved");
  stand(member, "social", 5.5);
  stand(partner, "social", 5.5);
  member.actor.facePoint(there);
  partner.actor.facePoint(here);
  motion(member, ["Bark", "bark"]);
}

export async function startChase(member: Member): Promise<void> {
  const [follower, start] = [partnerOf(member), positionOf(member)];
  if (!follower || !start) return endPair(member);
  const isCurrent = whileCurrent(member);
  const runs = await randomRoute(member, "run", "chase-leader");
  if (!isCurrent() || partnerOf(member) !== follower) return;
  if (!runs) return endPair(member);
  follower.trail = start;
  hold(follower, "chase-wait", 1.4);
  member.socialUntil = follower.socialUntil = after(member, 15);
}

/** The leader has to turn before it runs, and its starting point is no goal while it stands there. */
async function giveChase(member: Member, trail: PetPoint): Promise<void> {
  const isLeaving = partnerOf(member)?.activity === "chase" && !clearOfOthers(member, trail);
  if (isLeaving) return hold(member, "chase-wait", 0.1);
  const route = await path(member, trail);
  if (route) walk(member, route, "chase-follower", "run");
  else endPair(member);
}

/** The decision of a dog that has a partner. */
export async function decideInPair(member: Member): Promise<void> {
  const { activity, trail } = member;
  if (activity === "social" && member.leader) await startChase(member);
  else if (activity === "social-wait") endPair(member);
  else if (activity === "chase-wait" && trail) await giveChase(member, trail);
}
