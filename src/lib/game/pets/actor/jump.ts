/** A jump along an arc that the caller has planned: turn, crouch, fly, land. */
import { copyPoint, finitePetPoint, yawToward } from "../ground/ground-step.ts";
import { type PetJumpPlan, samplePetJump, sweepPetJump, validPetJump } from "../ground/jump-arc.ts";
import type { LivePet, PetJumpFlight, PetJumpPhase } from "./actor-state.ts";
import { blockTravel, cancelMotion, cancelTravel, setTravel } from "./cancel.ts";
import { play, travelClip } from "./clips.ts";
import { advanceTo } from "./footing.ts";
import { isSettled } from "./pose.ts";
import { isAligned, turnToDesired } from "./turn.ts";

const PHASES: readonly PetJumpPhase[] = ["start", "air", "land"];

/** Pinned in height too: the arc alone lifts the pet. */
const phaseClip = ({ actor }: LivePet, phase: PetJumpPhase) =>
  travelClip(actor, actor.clips.get(`jump-${phase}`)!, { vertical: true });

export function jumpTo(pet: LivePet, given: PetJumpPlan): boolean {
  if (pet.jump || pet.transitionNext !== null || isSettled(pet) || !finitePetPoint(given?.landing))
    return false;
  const yaw = yawToward(pet.position, given.landing);
  const hasClips = PHASES.every((phase) => pet.actor.clips.has(`jump-${phase}`));
  if (!hasClips || !validPetJump(given, pet.position, yaw)) return false;
  cancelTravel(pet);
  cancelMotion(pet);
  pet.state.behavior = "auto";
  const plan = { ...given, launch: copyPoint(pet.position), landing: copyPoint(given.landing) };
  if (!validPetJump(plan, pet.position, yaw)) return false;

  // Copied now, so that no frame of the flight has to.
  const [start] = PHASES.map((phase) => phaseClip(pet, phase));
  const aligned = isAligned(pet.heading, yaw);
  pet.desiredHeading = yaw;
  pet.jump = { plan, phase: "start", elapsed: 0, cancelled: false, aligned, yaw };
  setTravel(pet, { kind: "jump", status: "moving", phase: "start", target: plan.landing });
  play(pet, aligned ? start.name : "idle", aligned);
  return true;
}

function enterPhase(pet: LivePet, flight: PetJumpFlight, phase: PetJumpPhase): void {
  flight.phase = phase;
  flight.elapsed = 0;
  pet.travel.phase = phase;
  const { name, duration } = phaseClip(pet, phase);
  // Once, also in the air: a loop would snap back to the take-off just as the landing fades in.
  play(pet, name, true);
  if (phase === "air" && pet.active) pet.active.timeScale = duration / flight.plan.airDuration;
}

function faceLanding(pet: LivePet, flight: PetJumpFlight, dt: number): void {
  pet.desiredHeading = flight.yaw;
  const turn = turnToDesired(pet, dt);
  if (turn === "refused") blockTravel(pet);
  if (turn !== "facing") return;
  flight.aligned = true;
  pet.navigationTurn = null;
  enterPhase(pet, flight, "start");
}

/** An obstructed pet waits in the air, and tries again in every frame. */
function fly(pet: LivePet, flight: PetJumpFlight, dt: number): void {
  const { plan, elapsed } = flight;
  const progress = Math.min(1, (elapsed + dt) / plan.airDuration);
  pet.blocked = !sweepPetJump(plan, elapsed / plan.airDuration, progress, pet.heading);
  if (pet.active) pet.active.paused = pet.blocked;
  if (pet.blocked) {
    pet.travel.status = "blocked";
    return;
  }
  flight.elapsed += dt;
  pet.travel.status = flight.cancelled ? "cancelled" : "moving";
  advanceTo(pet, samplePetJump(plan, progress));
  if (progress < 1) return;
  pet.travel.supportId = plan.supportId;
  enterPhase(pet, flight, "land");
}

function finishLanding(pet: LivePet, { cancelled }: PetJumpFlight): void {
  const { afterJump } = pet;
  pet.travel.status = cancelled ? "cancelled" : "arrived";
  pet.jump = null;
  pet.afterJump = null;
  play(pet, "idle");
  afterJump?.();
}

/** The crouch and the landing each last as long as their clip. */
function playOut(pet: LivePet, flight: PetJumpFlight, dt: number): void {
  flight.elapsed += dt;
  if (flight.elapsed < phaseClip(pet, flight.phase).duration) return;
  if (flight.phase === "land") finishLanding(pet, flight);
  else if (validPetJump(flight.plan, pet.position, pet.heading)) enterPhase(pet, flight, "air");
  else blockTravel(pet);
}

export function jumpStep(pet: LivePet, flight: PetJumpFlight, dt: number): void {
  if (!flight.aligned) faceLanding(pet, flight, dt);
  else if (flight.phase === "air") fly(pet, flight, dt);
  else playOut(pet, flight, dt);
}
