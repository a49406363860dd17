/** The door of this folder: what the pets of one room do by themselves, and on command. */
import { clamp, finiteOr } from "../../../numbers.ts";
import type { PetActor, PetBehavior, PetGait } from "../actor/pet-actor.ts";
import type { PetChoice } from "../catalog/pet-catalog.ts";
import { copyPoint, type PetPoint } from "../ground/ground-step.ts";
import { canJump } from "../habitat/jump-planner.ts";
import type { PetContact } from "../habitat/pet-habitat.ts";
import { moveTo, playMotion, react, setBehavior, stopMotion } from "./commands.ts";
import { interrupt } from "./conduct.ts";
import { syncDance } from "./dancing.ts";
import { isDue, makeDecision } from "./decision.ts";
import { type AutonomyState, createMember, type PetAutonomyMember as Member } from "./member.ts";
import { tick } from "./member-tick.ts";
import type { PetDanceCue } from "./pet-dance.ts";
import { advancePlanning, expirePlanning } from "./planning.ts";

/** A long pause must not run all timers out at once. */
const MAX_FRAME_SECONDS = 0.1;
/**
 * Seconds between two decisions of the whole room, not of one pet: at 0.7, five pets that are all
 * due need about 3.5 seconds until each has had its turn.
 */
const DECISION_SECONDS = { usual: 0.7, dancing: 0.33 };

export type PetAutonomyInfo = ReturnType<typeof describe>;

/**
 * A snapshot for `getState`. Recovery and egress points are copied, so a caller can't shift the
 * ones the pet steers by. `lastPath` goes out as it is: planning replaces that object and doesn't
 * change it.
 */
function describe(member: Member) {
  const { mode, activity, partnerId, reason, pathSearches, lastPath, egress } = member;
  const { recoveryAttempts: attempts, recoveryOrigin: origin, recoveryResume: resume } = member;
  const copy = (point?: PetPoint) => point && copyPoint(point);
  return {
    mode,
    activity,
    partnerId,
    surfaceId: member.surface?.id,
    reason,
    pathSearches,
    story: member.story?.definition.id,
    lastPath,
    recovery:
      origin || attempts ? { attempts, origin: copy(origin), resume: copy(resume) } : undefined,
    egress: egress && {
      phase: egress.phase,
      proofs: egress.proofs,
      token: egress.token,
      junction: copy(egress.back.at(-1)),
      target: copy(egress.forward.at(-1)),
    },
  };
}

/** The next pet, in turn, that wants this kind of attention. */
function takeTurn(
  { members, cursors }: AutonomyState,
  cursor: keyof AutonomyState["cursors"],
  wants: (member: Member) => boolean,
): Member | undefined {
  // The cursor outlives the frame and is only cut to the room's size when read, so it stays valid
  // as pets come and go. With three pets and the cursor at 4, the pet at index 1 is asked first,
  // then 2, then 0. If the one at 2 is taken, the cursor stands at 6 and the next call begins at
  // 0.
  const all = [...members.values()];
  for (const _ of all) {
    const member = all[cursors[cursor]++ % all.length];
    if (wants(member)) return member;
  }
  // After a full round in vain the cursor has moved by the number of pets, so the next call starts
  // with the same one.
  return undefined;
}

function refreshSurfaces(member: Member): void {
  try {
    member.knownSurfaces = member.autonomy.environment.surfaces?.(member.id) ?? [];
  } catch {
    // The old list is dropped, and the error goes no further, so that one failed query doesn't end
    // the frame for the other pets.
    member.knownSurfaces = [];
    member.reason = "surface-query";
  }
}

/** A frame advances at most one search and one pet's discovery, and starts at most one decision. */
function update(autonomy: AutonomyState, dt: number, cue?: PetDanceCue | null): void {
  const { members } = autonomy;
  // A negative `dt` counts as 0, and a pause of 2 seconds as 0.1.
  autonomy.clock += clamp(finiteOr(dt, 0), 0, MAX_FRAME_SECONDS);
  syncDance(autonomy, cue);
  members.forEach(tick);
  // This goes over every pet, since a search ages while it waits for its turn. It comes before
  // that turn, so an expired search can't use it up.
  members.forEach(expirePlanning);
  const planner = takeTurn(
    autonomy,
    "search",
    ({ planning }) => planning?.search.preparing === false,
  );
  if (planner) advancePlanning(planner);
  const explorer = takeTurn(
    autonomy,
    "surface",
    ({ mode, choice }) => mode === "auto" && canJump(choice),
  );
  if (explorer) refreshSurfaces(explorer);

  // Searches and surfaces above go on in every frame; what follows waits for the clock. An empty
  // room leaves the appointment as it is.
  if (!members.size || autonomy.clock < autonomy.nextDecision) return;
  const pace = autonomy.cue && !autonomy.cue.reducedMotion ? "dancing" : "usual";
  // Counted from now, so missed decisions aren't made up for. It is set before anyone is found
  // due, so a round in vain waits just as long.
  autonomy.nextDecision = autonomy.clock + DECISION_SECONDS[pace];
  const due = takeTurn(autonomy, "decision", isDue);
  // Not waited for: a decision may need path searches, and these advance in later calls of
  // `update`.
  if (due) void makeDecision(due);
}

export type PetAutonomy = ReturnType<typeof createPetAutonomy>;

/** What names a pet that isn't there does nothing, and answers false or nothing. */
export function createPetAutonomy(environment: AutonomyState["environment"] = {}) {
  const members = new Map<string, Member>();
  const cursors = { decision: 0, surface: 0, search: 0 };
  const autonomy: AutonomyState = {
    environment,
    members,
    cursors,
    clock: 0,
    nextDecision: 0,
    disposed: false,
  };

  function withMember<Result>(id: string, use: (member: Member) => Result): Result | undefined {
    const member = members.get(id);
    return member && use(member);
  }

  function remove(id: string): void {
    // The pet is interrupted while it is still in the map. The environment hears of it once, as a
    // second call finds nothing to delete.
    withMember(id, interrupt);
    if (members.delete(id)) environment.retireActor?.(id);
  }

  return {
    add(id: string, choice: PetChoice, actor: PetActor, contact: PetContact): void {
      // A known id keeps its present pet and actor; the new ones are ignored.
      if (autonomy.disposed || members.has(id)) return;
      members.set(id, createMember({ autonomy, id, choice, actor, contact }));
      actor.setBehavior("stay");
    },
    remove,
    getState: (id: string) => withMember(id, describe),
    /** Where the pet's walk or jump ends. Not a copy: it is asked for at every probe. */
    getReservation: (id: string): Readonly<PetPoint> | undefined => members.get(id)?.reservation,
    react: (id: string, current: () => boolean = () => true) =>
      withMember(id, (member) => react(member, current)) ?? false,
    setBehavior: (id: string, behavior: PetBehavior) =>
      withMember(id, (member) => setBehavior(member, behavior)),
    // Being `async`, this gives a promise for an unknown pet too, which resolves to false.
    moveTo: async (id: string, point: PetPoint, gait: PetGait = "walk") =>
      withMember(id, (member) => moveTo(member, point, gait)) ?? false,
    playMotion: async (id: string, motionId: string) =>
      withMember(id, (member) => playMotion(member, motionId)),
    stopMotion: (id: string) => withMember(id, stopMotion),
    danceParticipants: () =>
      [...members.values()]
        .filter(({ mode, danceMove }) => mode === "auto" && danceMove)
        .map(({ id }) => id),
    update: (dt: number, cue?: PetDanceCue | null) => update(autonomy, dt, cue),
    dispose(): void {
      // Set first, so that a pet added from within `retireActor` is refused.
      autonomy.disposed = true;
      for (const id of members.keys()) remove(id);
    },
  };
}
