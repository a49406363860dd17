/** Who takes part in the resident's dance, and what each does at a phrase. */
import {
  groundDistance,
  type PetPoint,
  petTurnDelta,
  pointAhead,
  yawToward,
} from "../ground/ground-step.ts";
import { hold, interrupt, motion, observe, walk } from "./conduct.ts";
import type { AutonomyState, PetAutonomyMember as Member, PetPlace } from "./member.ts";
import {
  DANCE_REACH,
  type PetDanceCue,
  type PetDanceMove,
  petDanceStep,
  validPetDance,
} from "./pet-dance.ts";
import { path } from "./planning.ts";
import { after, isAirborne, placeOf, positionOf } from "./senses.ts";
import { chooseSurface, descend } from "./surface-visits.ts";

const ACCENTS = {
  cat: ["Idle_2", "Lick", "Idle_4", "Scratching", "Idle_6"],
  dog: ["Bark", "Idle_3", "Scratching", "Idle_2"],
};
/** Metres towards its place on the ring that a pet goes in one phrase. */
const MOVE_REACH = 1.35;
/** A dance that goes back further than this, in seconds, has begun again. */
const RESTART_SECONDS = 0.15;

export const isDancing = ({ dancePhrase }: Member) => dancePhrase !== undefined;

export function syncDance(autonomy: AutonomyState, given?: PetDanceCue | null): void {
  const [held, cue] = [autonomy.cue, validPetDance(given) ? given : undefined];
  const restarts =
    held && cue && (cue.id !== held.id || cue.elapsed + RESTART_SECONDS < held.elapsed);
  autonomy.cue = cue;
  for (const member of autonomy.members.values()) {
    const joins = cue !== undefined && member.mode === "auto" && positionOf(member) !== undefined;
    if (!restarts && joins === isDancing(member)) continue;
    member.dancePhrase = joins ? -1 : undefined;
    member.danceMove = member.nextDancePerch = undefined;
    if (member.mode !== "auto" || isAirborne(member) || member.task?.kind === "jump") continue;
    interrupt(member);
    member.reservedSurface = undefined;
    member.actor.stopMotion();
    observe(member, 0);
  }
}

function danceAccent(
  member: Member,
  { point, yaw }: PetPlace,
  phrase: number,
  partner?: PetPoint,
): void {
  member.actor.cancelTravel();
  if (partner) {
    const paw = petTurnDelta(yaw, yawToward(point, partner)) < 0 ? "Attack_L" : "Attack_R";
    motion(member, [paw, "Idle_3"]);
    return;
  }
  const accents = ACCENTS[member.choice.species];
  motion(member, [accents[phrase % accents.length], "bark", "idle"]);
}

/** The first two cats dance as a pair. */
function moveOf(member: Member, cue: PetDanceCue, from: PetPoint) {
  const dancers = [...member.autonomy.members.values()].filter(isDancing);
  const cats = dancers.filter(({ choice }) => choice.species === "cat").slice(0, 2);
  const [slot, pairedSlot] = [dancers.indexOf(member), cats.indexOf(member)];
  const peer: Member | undefined = cats[1 - pairedSlot];
  return {
    slot,
    move: petDanceStep(cue, slot, dancers.length, pairedSlot, from, peer && positionOf(peer)),
  };
}

async function danceTo(member: Member, target: PetPoint, kind: "chase" | "orbit" | "step") {
  // Step by step it would else come up to a wall, and stand there for the rest of the dance.
  const reversible = kind === "step";
  const route = await path(member, target, { directOnly: true, reversible });
  const started = walk(member, route, "dance", kind === "chase" ? "run" : "walk");
  if (started) member.activity = `dance-${kind}`;
  return started;
}

/** Where the way to the ring isn't free, a step; where that isn't either, an accent. */
async function makeMove(member: Member, place: PetPlace, move: PetDanceMove, slot: number) {
  const { point, yaw } = place;
  const count = move.phrase + slot;
  if (!("target" in move)) {
    if (move.kind === "face") member.actor.facePoint(move.look);
    else danceAccent(member, place, count, move.kind === "play" ? move.look : undefined);
    return hold(member, `dance-${move.kind}`, 0.28);
  }
  const reach = Math.min(MOVE_REACH, groundDistance(point, move.target));
  if (await danceTo(member, pointAhead(point, yawToward(point, move.target), reach), move.kind))
    return;
  const stride = count % 2 ? 0.44 : 0.32;
  for (const turn of [0, move.phrase % 2 ? Math.PI / 8 : -Math.PI / 8])
    if (await danceTo(member, pointAhead(point, yaw + turn, stride), "step")) return;
  member.danceMove = "accent";
  danceAccent(member, place, count);
  hold(member, "dance-accent", 0.3);
}

async function seeksPerch(member: Member, cue: PetDanceCue, from: PetPoint, slot: number) {
  member.nextDancePerch ??= cue.beat + 4 + 2 * slot;
  const isDue =
    cue.beat >= member.nextDancePerch && groundDistance(from, cue.anchor) <= DANCE_REACH;
  if (cue.reducedMotion || !isDue) return false;
  member.nextDancePerch = cue.beat + 16;
  return chooseSurface(member, cue.anchor);
}

export async function perform(member: Member, cue: PetDanceCue): Promise<void> {
  if (member.surface) return descend(member, member.surface);
  const place = placeOf(member);
  if (!place) return;
  const { slot, move } = moveOf(member, cue, place.point);
  const isRepeat = move.phrase === member.dancePhrase;
  const awaitsAccent =
    (member.danceMove === "accent" || member.danceMove === "play") &&
    member.actor.getState().pendingMotion;
  if (isRepeat || awaitsAccent) {
    member.until = after(member, isRepeat ? 0.16 : 0.18);
    return;
  }
  member.dancePhrase = move.phrase;
  member.danceMove = move.kind;
  if (await seeksPerch(member, cue, place.point, slot)) member.danceMove = "perch";
  else await makeMove(member, place, move, slot);
}
