/** The ways in which what a pet does comes to an end. */
import { yieldToTimers } from "../../../yielding.ts";
import type { ActorState, LivePet, PetTravel } from "./actor-state.ts";
import { play } from "./clips.ts";

/** A new travel record. The pet still stands on the same surface. */
export function setTravel(pet: ActorState, travel: PetTravel): void {
  pet.travel = { ...travel, supportId: pet.travel.supportId };
}

export function endTransition(pet: ActorState): void {
  pet.transitionEnd = 0;
  pet.transitionNext = null;
}

function dropMotionLoad(pet: ActorState): void {
  pet.motionRequest += 1;
  pet.motionController?.abort();
  pet.motionController = null;
  pet.state.pendingMotion = undefined;
}

/** Forgets the queued motion too. The clip on screen stays until the next frame replaces it. */
export function cancelMotion(pet: ActorState): void {
  dropMotionLoad(pet);
  pet.motionRecovery = null;
  pet.queuedMotion = null;
  pet.state.motionId = undefined;
  pet.state.motionSequence = undefined;
  pet.state.motionPlaying = false;
}

function dropGoal(pet: ActorState): void {
  pet.reverseMotion = null;
  pet.goal = null;
  pet.route = [];
  pet.navigationTurn = null;
  pet.desiredHeading = pet.heading;
}

/** A pet that has left the ground still lands. Forgets the command that waited for that. */
export function cancelTravel(pet: ActorState): void {
  if (pet.reverseMotion && pet.state.pendingMotion === pet.reverseMotion.id) dropMotionLoad(pet);
  dropGoal(pet);
  pet.turnLoading?.abort();
  pet.turnLoading = null;
  pet.blocked = false;
  pet.afterJump = null;
  if (pet.jump && pet.jump.phase !== "start") {
    pet.jump.cancelled = true;
    pet.travel.status = "cancelled";
    return;
  }
  pet.jump = null;
  setTravel(pet, { kind: null, status: "cancelled" });
}

/** Whether the pet has left the ground, in which case `command` runs once it has landed. */
export function deferUntilLanded(pet: ActorState, command: () => unknown): boolean {
  if (!pet.jump || pet.jump.phase === "start") return false;
  cancelTravel(pet);
  pet.afterJump = command;
  return true;
}

/** The room has refused: the pet stands where it is. */
export function blockTravel(pet: LivePet): void {
  dropGoal(pet);
  pet.jump = null;
  pet.blocked = true;
  pet.travel.status = "blocked";
  play(pet, "idle");
}

/**
 * Gives up the model and all that was under way with it. The model's memory follows in a task of its
 * own: a swipe ends all pets of a room in a frame that has enough to do.
 */
export function release(pet: ActorState): void {
  const { actor } = pet;
  pet.jump = null;
  cancelTravel(pet);
  pet.travel = { kind: null, status: "idle" };
  cancelMotion(pet);
  endTransition(pet);
  pet.blend.clear();
  pet.active = null;
  pet.actor = null;
  if (!actor) return;
  actor.root.removeFromParent();
  void yieldToTimers().then(actor.dispose);
}
