/** What a pet does by itself when it has no jump, motion, transition or goal. */
import { groundDistance } from "../ground/ground-step.ts";
import type { LivePet } from "./actor-state.ts";
import { blockTravel, cancelMotion } from "./cancel.ts";
import { play, playPaced, trotClipName } from "./clips.ts";
import { hasRoomAhead, stepTravel } from "./footing.ts";
import { startQueuedMotion } from "./motion.ts";
import { isPose } from "./pose.ts";
import { face, facePoint, turnPhasePending, turnToDesired } from "./turn.ts";

/** Metres from the anchor beyond which a follower walks, and trots. */
const WALK_BEYOND = 1.25;
const TROT_BEYOND = 2.5;
/** Radians, and the seconds for which the pet then keeps its course. */
const LAP = { turn: 0.55, seconds: 2.5 };
const VEER = { turn: 1.25, seconds: 1.2 };

/** Sets the heading that the behaviour wants, and answers its speed. */
function steer(pet: LivePet): number {
  const { walkSpeed, trotSpeed } = pet.actor;
  const maySteer = pet.steerTime <= 0;
  if (pet.state.behavior === "run") {
    if (maySteer && !turnPhasePending(pet)) {
      face(pet, pet.desiredHeading + pet.steerSide * LAP.turn);
      pet.steerTime = LAP.seconds;
    }
    return trotSpeed;
  }
  if (pet.state.behavior !== "follow") return 0;
  const anchor = pet.anchor();
  const away = groundDistance(pet.position, anchor);
  if (away <= WALK_BEYOND) return 0;
  if (maySteer && !pet.navigationTurn) facePoint(pet, anchor);
  return away > TROT_BEYOND ? trotSpeed : walkSpeed;
}

/** A runner stops short of an obstacle: nose to the wall, it would have no room to turn. */
function advance(pet: LivePet, speed: number, dt: number): boolean {
  if (pet.state.behavior !== "run" || hasRoomAhead(pet))
    return stepTravel(pet, pet.heading, speed, dt);
  pet.blocked = true;
  return false;
}

export function behaviorStep(pet: LivePet, dt: number): void {
  const { behavior } = pet.state;
  const speed = steer(pet);
  const turn = turnToDesired(pet, dt);
  if (turn === "turning") return;
  if (turn === "refused") {
    pet.steerSide = -pet.steerSide;
    cancelMotion(pet);
    blockTravel(pet);
    return;
  }
  if (pet.blocked && pet.travel.status === "blocked") {
    play(pet, "idle");
    return;
  }

  const gait = speed > 1 ? trotClipName(pet.actor) : "walk";
  // One stride on the new course, or a follower would do nothing but turn.
  if (behavior === "follow" && pet.navigationTurn)
    pet.steerTime = pet.actor.clips.get(gait)?.duration ?? 0.5;
  pet.navigationTurn = null;
  if (!advance(pet, speed, dt)) {
    pet.desiredHeading = pet.heading + pet.steerSide * VEER.turn;
    pet.steerTime = VEER.seconds;
  }
  if (startQueuedMotion(pet, dt)) return;
  const standing = pet.blocked || !speed ? "idle" : gait;
  playPaced(pet, isPose(behavior) ? behavior : standing, 1);
}
