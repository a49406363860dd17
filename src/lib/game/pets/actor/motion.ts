/** Playing the motions of a pet's table. */
import type { AnimationClip } from "three";
import type { PetMotion } from "../catalog/motion-records.ts";
import type { LivePet } from "./actor-state.ts";
import { cancelTravel, deferUntilLanded, endTransition, setTravel } from "./cancel.ts";
import { findMotion, motionClip, play, runAction, travelClip, turnShare } from "./clips.ts";
import { stepTravel, turnFootprint } from "./footing.ts";
import { motionTravel } from "./locomotion.ts";
import {
  beginMotionRequest,
  failMotionRequest,
  loadMotionClip,
  packUrl,
  retainMotionPack,
} from "./packs.ts";
import { recoveryOf } from "./pet-files.ts";
import { currentPose, isSettled, prepareRest } from "./pose.ts";
import { poseInfo } from "./pose-info.ts";
import { isAligned } from "./turn.ts";

const LONGEST_REACTION_SECONDS = 8;

/** Ends what stands in a motion's way. A pet in the air still lands, and one that sits stands up. */
function makeReady(pet: LivePet, motion: PetMotion): void {
  if (isSettled(pet) && !poseInfo(pet.actor, motion.id)) prepareRest(pet, "stay");
  if (pet.goal || pet.jump) cancelTravel(pet);
}

/** Whether a motion must wait until the pet has landed, stands, or has ended its turn. */
function mustWait(pet: LivePet, motion: PetMotion): boolean {
  if (pet.jump) return true;
  if (poseInfo(pet.actor, motion.id)) return false;
  if (pet.transitionNext !== null) return true;
  const standsStill = pet.state.behavior === "stay" && !pet.goal && !pet.state.motionId;
  return (
    standsStill && !motionTravel(pet.actor, motion) && !isAligned(pet.heading, pet.desiredHeading)
  );
}

function startMotion(pet: LivePet, motion: PetMotion, source: AnimationClip): void {
  const { actor, state } = pet;
  cancelTravel(pet);
  endTransition(pet);
  const travel = motionTravel(actor, motion);
  const clip = travel?.turn ? travelClip(actor, source, { turn: true }) : source;
  play(pet, clip.name, !motion.loop);
  // The clip may have been playing already, in another manner or to its end.
  if (pet.active) runAction(motion.loop ? pet.active : pet.active.reset(), !motion.loop);
  if (travel) setTravel(pet, { kind: "motion", status: "moving" });
  pet.motionElapsed = 0;
  state.behavior = "stay";
  state.motionId = motion.id;
  state.motionSequence = pet.motionRequest;
  state.pendingMotion = undefined;
  state.motionPlaying = true;
  retainMotionPack(pet, motion.group, clip);
}

async function requestMotion(pet: LivePet, motion: PetMotion): Promise<void> {
  const load = beginMotionRequest(pet, motion.id);
  let url: string | null = null;
  try {
    let clip = motionClip(pet.actor, motion) ?? null;
    if (!clip) {
      url = packUrl(pet, motion);
      clip = await loadMotionClip(pet, motion, load, url);
    }
    if (!clip || !load.current()) return;
    if (mustWait(pet, motion)) pet.queuedMotion = motion.id;
    else startMotion(pet, motion, clip);
  } catch (error) {
    if (!load.current()) return;
    failMotionRequest(pet, error);
    pet.motionRecovery = recoveryOf(url, {
      current: load.current,
      retry: () => playMotion(pet, motion.id),
    });
  }
}

/**
 * Resolves when the motion has started, has its pack and waits its turn, or has failed, which the
 * state tells.
 */
export async function playMotion(pet: LivePet, id: string): Promise<void> {
  const motion = findMotion(pet.actor, id);
  if (!motion) {
    pet.state.error = "这个宠物暂不支持该动作";
    pet.state.errorSource = "local-pet";
    return;
  }
  makeReady(pet, motion);
  await requestMotion(pet, motion);
}

/** False when none was waiting. One whose pack is there runs from this frame on, as its clip does. */
export function startQueuedMotion(pet: LivePet, dt: number): boolean {
  const id = pet.queuedMotion;
  pet.queuedMotion = null;
  if (id === null) return false;
  void playMotion(pet, id);
  const motion = findMotion(pet.actor, pet.state.motionId);
  if (motion) motionStep(pet, motion, dt);
  return true;
}

export function stopMotion(pet: LivePet): void {
  if (deferUntilLanded(pet, () => stopMotion(pet))) return;
  prepareRest(pet, "stay");
  if (pet.transitionNext === null) play(pet, "idle");
}

/** Carries the pet through `seconds` of a motion. False when the room refuses. */
function carry(pet: LivePet, motion: PetMotion, seconds: number): boolean {
  const { actor } = pet;
  const travel = motionTravel(actor, motion);
  const source = motionClip(actor, motion);
  if (!travel || !source) return true;
  const turn =
    travel.turn && travel.turn * turnShare(actor, source, pet.active?.time ?? 0, seconds);
  const isCarried =
    turnFootprint(pet, pet.heading + turn) &&
    stepTravel(pet, pet.heading + travel.offset, travel.speed, seconds);
  pet.desiredHeading = pet.heading;
  return isCarried;
}

export function motionStep(pet: LivePet, motion: PetMotion, dt: number): void {
  const { travel } = pet;
  const left = (pet.active?.getClip().duration ?? 0) - pet.motionElapsed;
  const seconds = motion.loop ? dt : Math.min(dt, left);
  if (travel.status === "moving" && seconds > 0 && !carry(pet, motion, seconds)) {
    pet.blocked = true;
    travel.status = "blocked";
    play(pet, "idle");
  }
  pet.motionElapsed += dt;
  if (travel.status === "moving" && !motion.loop && pet.motionElapsed >= motion.duration)
    travel.status = "arrived";
  const isOver = travel.status === "blocked" || travel.status === "arrived";
  pet.state.motionPlaying = !isOver && pet.active?.isRunning() === true;
}

/** A short idle motion for an idle pet that is tapped, among those that need no download. */
export function reactionMotion(pet: LivePet): string | null {
  const { actor, state } = pet;
  const isBusy =
    pet.goal ||
    pet.jump ||
    pet.transitionNext ||
    pet.queuedMotion ||
    state.pendingMotion ||
    state.motionPlaying;
  if (isBusy || state.error || state.behavior !== "stay" || currentPose(pet)) return null;
  const fits = (id: string) => {
    const motion = findMotion(actor, id);
    const isShort = motion && motion.duration > 0 && motion.duration <= LONGEST_REACTION_SECONDS;
    return isShort && !motionTravel(actor, motion) && motionClip(actor, motion);
  };
  const candidates = state.selectedId?.startsWith("cat-")
    ? ["Idle_3", "Idle_2"]
    : ["Idle_2", "Idle_3"];
  return candidates.find(fits) ?? null;
}
