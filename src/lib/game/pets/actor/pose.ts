/** Sitting down, lying down, waking and standing up: no pose is entered or left without its clip. */
import type { LivePet, PetBehavior } from "./actor-state.ts";
import { cancelMotion, cancelTravel, deferUntilLanded, endTransition } from "./cancel.ts";
import { play, remainingTime } from "./clips.ts";
import { type PetPoseInfo, poseInfo } from "./pose-info.ts";

export const isPose = (behavior: PetBehavior) => behavior === "sit" || behavior === "rest";

export const currentPose = ({ actor, state }: LivePet) =>
  poseInfo(actor, state.motionId ?? state.clip ?? "");

const restingPose = (pet: LivePet) => currentPose(pet)?.kind ?? pet.state.behavior;

/** Whether the pet sits or lies, or is about to. */
export const isSettled = (pet: LivePet) => isPose(restingPose(pet));

const destinationStart = (behavior: PetBehavior) =>
  isPose(behavior) ? `${behavior}-start` : "idle";

function follow(pet: LivePet, seconds: number, next: string): void {
  pet.transitionEnd = pet.clock + seconds;
  pet.transitionNext = next;
}

/** Plays a clip once and then `next`. False when the model lacks it. */
function poseTransition(pet: LivePet, name: string, next: string): boolean {
  if (!pet.actor.clips.has(name)) return false;
  play(pet, name, true);
  follow(pet, remainingTime(pet.active), next);
  return true;
}

/** The clip after one that only leads from one pose to another; null after one that is held. */
function clipAfter({ phase, hold, end }: PetPoseInfo, behavior: PetBehavior): string | null {
  if (phase === "enter") return hold;
  if (phase === "wake") return end;
  return phase === "exit" ? destinationStart(behavior) : null;
}

/** True in the frame in which the last of a row of transitions ends. */
export function transitionStep(pet: LivePet, name: string): boolean {
  if (pet.clock < pet.transitionEnd) return false;
  const pose = poseInfo(pet.actor, name);
  const next = pose && clipAfter(pose, pet.state.behavior);
  endTransition(pet);
  play(pet, name, next !== null);
  if (next !== null) follow(pet, pet.actor.clips.get(name)?.duration ?? 0, next);
  return next === null;
}

/** Lets a clip that leads from one pose to another finish. False when none is under way. */
function finishPassage(pet: LivePet, pose: PetPoseInfo, behavior: PetBehavior): boolean {
  const left = remainingTime(pet.active);
  const isEntering = pose.phase === "enter";
  const isUnderWay = left > 0 || (!isEntering && pet.transitionNext !== null);
  const next = isEntering && pose.kind !== behavior ? pose.end : clipAfter(pose, behavior);
  if (!isUnderWay || next === null) return false;
  follow(pet, left, next);
  return true;
}

/** Ends travel and motion, and takes the pet from the pose that it has to that of `behavior`. */
export function prepareRest(pet: LivePet, behavior: PetBehavior): void {
  if (deferUntilLanded(pet, () => prepareRest(pet, behavior))) return;
  const pose = currentPose(pet);
  const held = pose?.phase === "exit" ? null : restingPose(pet);
  cancelTravel(pet);
  cancelMotion(pet);
  if (!pet.state.behaviors?.includes(behavior)) return;
  pet.state.behavior = behavior;
  if (pose && finishPassage(pet, pose, behavior)) return;
  endTransition(pet);
  if (isPose(behavior) && held === behavior) return;
  const entry = destinationStart(behavior);
  if (pose && pose.phase !== "exit") {
    if (pose.phase === "sleep" && poseTransition(pet, pose.wake, pose.end)) return;
    if (poseTransition(pet, pose.end, entry)) return;
  }
  if (isPose(behavior)) poseTransition(pet, entry, behavior);
}
