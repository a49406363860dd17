import { clamp, finiteOr } from "../../../numbers.ts";
import { sampleCharacterLighting, writeCharacterLight } from "../../character-lighting.ts";
import type { LivePet } from "./actor-state.ts";
import { behaviorStep } from "./behavior.ts";
import { findMotion } from "./clips.ts";
import { jumpStep } from "./jump.ts";
import { motionStep, startQueuedMotion } from "./motion.ts";
import { retainMotionPack } from "./packs.ts";
import { transitionStep } from "./pose.ts";
import { goalStep } from "./travel.ts";

/** A stalled frame must not become a long step. */
const MAX_FRAME_SECONDS = 0.05;

export function updateLighting(pet: LivePet, atmosphere: number): void {
  const sample = sampleCharacterLighting(atmosphere, pet.light);
  writeCharacterLight(pet.uniforms, pet.options.sampleLighting?.(pet.actor.root, sample) ?? sample);
}

function act(pet: LivePet, dt: number): void {
  const motion = pet.state.motionId && findMotion(pet.actor, pet.state.motionId);
  if (pet.jump) jumpStep(pet, pet.jump, dt);
  else if (motion) motionStep(pet, motion, dt);
  else if (pet.transitionNext !== null) {
    if (transitionStep(pet, pet.transitionNext)) startQueuedMotion(pet, dt);
  } else if (pet.goal) goalStep(pet, dt);
  else behaviorStep(pet, dt);
}

export function placeModel({ actor: { root }, position, heading }: LivePet): void {
  root.position.copy(position);
  root.rotation.set(0, heading, 0);
}

export function update(pet: LivePet, seconds: number, atmosphere: number): void {
  const dt = clamp(finiteOr(seconds, 0), 0, MAX_FRAME_SECONDS);
  pet.clock += dt;
  pet.steerTime -= dt;
  if (!pet.isLitBeforeDraws) updateLighting(pet, atmosphere);
  act(pet, dt);
  placeModel(pet);
  pet.blend.update(dt);
  pet.actor.mixer.update(dt);
  retainMotionPack(pet, null, pet.active?.getClip());
}
