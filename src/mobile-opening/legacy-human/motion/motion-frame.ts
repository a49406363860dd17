/** One frame of the resident's pose. */
import { MathUtils } from "three";
import { SIDES } from "../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import { presenceHumanMotion } from "../../../lib/game/human-motions.ts";
import { clamp } from "../../../lib/numbers.ts";
import { CATEGORY } from "../../body/furniture-categories.ts";
import {
  layHands,
  overlayIdle,
  overlayRead,
  overlayRelax,
  overlayStretch,
  overlayTired,
  restHands,
} from "../../body/home-overlays.ts";
import { smooth } from "../../body/pose-curves.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
import { raiseHead } from "../beds/legacy-bed-support.ts";
import { type MotionState, sampleAuthored } from "./motion-state.ts";
import type { MotionFrame, MotionTransition } from "./motion-types.ts";
import { isSeatedOn, poseSeatedLegs } from "./seated-legs.ts";

type Frame = Required<Omit<MotionFrame, "steppedFloor" | "carry">> &
  Pick<MotionFrame, "steppedFloor">;

const STANDING_IDS = new Set(["idle", "idleLook", "stroll"]);
/** Slow enough to count as walking still, so that braking doesn't switch the clip; m/s. */
const SLOWEST_WALK = 0.2;
/** From when until when a sitter's hands come onto the thighs, as shares of sitting down. */
const HANDS_RISE = [0.4, 0.85] as const;
const MAX_WALK_RATE = 2.5;

function completeFrame(frame: MotionFrame): Frame {
  const { dt, time, id = "idle", speed = 0, walking = speed > 0.1 } = frame;
  const { reducedMotion = false, transition = null, request = null, steppedFloor } = frame;
  const anchor = frame.anchor ?? (id === "plant" ? transition?.contactAnchor : null) ?? null;
  const how = { speed, walking, reducedMotion, transition, steppedFloor };
  return { dt, time, id, anchor, request, ...how };
}

function modeOf({ transition, walking, id, anchor }: Frame): string {
  if (transition) return transition.entering ? "transition:in" : "transition:out";
  return walking ? "walk" : `${id}:${anchor?.key ?? ""}`;
}

/** The clock of the small movements, which stand still under reduced motion. */
const overlayClock = ({ layers }: MotionState, { reducedMotion }: Frame) =>
  reducedMotion ? 0 : layers.state.phase;

/** Keeps the watering's clock going on the way to its plant. */
export function approachPlant(
  { watering }: MotionState,
  { request, dt, time, reducedMotion }: MotionFrame,
): void {
  if (request?.id !== "plant") return;
  watering?.before({ request, anchor: request.anchor, phase: "approach", dt, time, reducedMotion });
}

function poseWalk(state: MotionState, frame: Frame): void {
  const { character, walkSpeed } = state;
  const speed = Math.max(SLOWEST_WALK, frame.speed);
  approachPlant(state, frame);
  // Switching to a clip resets its rate, so the switch comes first.
  if (character.currentMotion !== "Walk") {
    sampleAuthored(state, { dt: 0, time: frame.time }, "idle", speed);
  }
  if (walkSpeed > 0) {
    const rate = clamp(frame.speed / walkSpeed, 0, MAX_WALK_RATE);
    character.locomotion.Walk?.setEffectiveTimeScale(rate);
  }
  sampleAuthored(state, frame, "idle", speed);
}

/** Plays a captured clip or the wave, if the frame asks for one. */
function poseGesture(state: MotionState, frame: Frame): boolean {
  const { character, layers } = state;
  const { id, dt, time, reducedMotion } = frame;
  const clip = presenceHumanMotion(id)?.clip;
  if (clip && character.hasMotion(clip)) {
    const still = Math.min(1.5, character.motionDuration(clip) / 2);
    const performanceTime = reducedMotion ? still : layers.state.phase;
    sampleAuthored(state, frame, id, 0, { performanceTime });
    return true;
  }
  if (id === "wave") sampleAuthored(state, { dt, time: reducedMotion ? 0 : time }, "wave");
  return id === "wave";
}

function poseBase(state: MotionState, { id, anchor, dt, time, reducedMotion }: Frame): void {
  // A can in the hand and a back on the duvet were fitted to a body that doesn't sway.
  const isFitted =
    (id === "plant" && state.watering) || (id === "sleep" && anchor?.category === CATEGORY.bed);
  const clock = { dt, time: isFitted || reducedMotion ? 0 : time };
  sampleAuthored(state, clock, STANDING_IDS.has(id) ? "idle" : "lie");
  updateWorld(state.character.root);
}

function plantStage(transition: MotionTransition | null) {
  if (!transition) return { phase: "contact", weight: 1, exitProgress: 0 } as const;
  const { entering, progress, fromPoseWeight = 1 } = transition;
  const weight = entering ? smooth(progress) : fromPoseWeight * smooth(1 - progress);
  return { phase: entering ? "enter" : "exit", weight, exitProgress: progress } as const;
}

function posePlant(state: MotionState, frame: Frame, anchor: ActionAnchor): void {
  const { layers, plantCare, watering, settling } = state;
  const { request, dt, time, reducedMotion } = frame;
  const stage = { ...plantStage(frame.transition), reducedMotion };
  layers.dropFade();
  const tool = settling
    ? settling.tool
    : watering?.before({ ...stage, request, anchor, dt, time, plan: plantCare.prepare(anchor) });
  plantCare.apply(anchor, stage.weight, overlayClock(state, frame), tool);
  if (!settling) watering?.after(plantCare.diagnostic);
}

/** Sitting down or getting up: the legs bend, and the body leans forward on the way. */
function poseSeatTransition(state: MotionState, { id, anchor }: Frame, way: MotionTransition) {
  const { character, body, contact } = state;
  const seat = isSeatedOn(anchor, id) ? anchor : contact.lastSeat;
  if (!seat || id === "sleep" || id === "plant") return;
  const { entering, progress } = way;
  const weight = smooth(entering ? (progress - 0.12) / 0.88 : 1 - progress / 0.88);
  const lean = Math.sin(Math.PI * progress);
  poseSeatedLegs(character, body, seat, weight);
  character.rotate("Spine", 0.16 * lean);
  for (const side of SIDES) {
    character.rotate(`${side}Arm`, -0.22 * lean, 0, -body.signs[side] * 0.08);
  }
  if (entering) contact.seated = progress;
  // Hanging hands would go through the cushion.
  const seated = entering ? progress : contact.seated * (1 - progress);
  if (seated > HANDS_RISE[0]) restHands(body, MathUtils.smoothstep(seated, ...HANDS_RISE));
}

function poseActivity(state: MotionState, frame: Frame): void {
  const { character, body, contact, layers } = state;
  const { id, anchor } = frame;
  const isSeated = isSeatedOn(anchor, id);
  if (isSeated) {
    poseSeatedLegs(character, body, anchor);
    contact.lastSeat = anchor;
    contact.seated = 1;
  }
  const t = overlayClock(state, frame);
  if (STANDING_IDS.has(id)) {
    layers.beforeIdleOverlay();
    overlayIdle(body, t);
  } else if (id === "stretch") overlayStretch(body, t);
  else if (id === "read") overlayRead(body, t);
  else if (id === "relax") overlayRelax(body, t, isSeated);
  else if (id === "tired") overlayTired(body, t);
  else if (id === "sleep") {
    const { headBend = 0, samples = [] } = contact.bedPlacement ?? {};
    raiseHead(character, headBend);
    const pelvis = samples.find(({ role }) => role === "pelvis");
    if (pelvis) layHands(body, pelvis.surface);
    state.shutEyes();
  }
}

function pose(state: MotionState, frame: Frame): void {
  const { id, anchor, transition, walking } = frame;
  if (walking && !transition) {
    poseWalk(state, frame);
    return;
  }
  if (!transition && !anchor && poseGesture(state, frame)) return;
  poseBase(state, frame);
  if (id === "plant" && anchor && !walking) posePlant(state, frame, anchor);
  else if (transition) poseSeatTransition(state, frame, transition);
  else poseActivity(state, frame);
}

export function animateFrame(state: MotionState, given: MotionFrame): void {
  const { character, layers, settling, watering, stepping } = state;
  const frame = completeFrame(given);
  stepping.undo();
  layers.peel();
  layers.enter(modeOf(frame), frame.dt, !settling, given.carry !== undefined);
  if (frame.id !== "plant" && !settling) watering?.inactive("activity-changed");
  pose(state, frame);
  layers.finish(frame.dt, given.carry);
  updateWorld(character.root);
  if (!settling) stepping.follow(frame.dt, frame.steppedFloor);
  character.syncAppearance();
}
