/** One frame: take the last one's overlays off, sample the character, lay this one's on. */

import type { MovementHints } from "../../../../lib/game/character/character.ts";
import { SIDES } from "../../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { presenceHumanMotion } from "../../../../lib/game/human-motions.ts";
import { clamp, finiteOr } from "../../../../lib/numbers.ts";
import {
  overlayIdle,
  overlayRead,
  overlayRelax,
  overlayStretch,
  overlayTired,
} from "../../../body/home-overlays.ts";
import { unsupported } from "../../../body/pose/verdict.ts";
import { smooth } from "../../../body/pose-curves.ts";
import { seatLike } from "../anchors.ts";
import {
  activeAnchor,
  type ContactFrame,
  type ContactTransition,
  isSeatTurn,
  type MotionFrame,
  standingActionTurn,
} from "../motion-frame.ts";
import { plantPose } from "../plant/plant-pose.ts";
import { cacheSettledPlant } from "../plant/plant-probe.ts";
import { paceWalkClip } from "../walking/clip-pace.ts";
import { finishFrame } from "./finish.ts";
import type { MotionState } from "./motion-state.ts";
import { seated } from "./seat-arrival.ts";
import { LEDGER_WIDTH, ROTATION_AT, readBones, writeBones } from "./visible-pose.ts";

/** A frame with its defaults filled in. */
interface Frame extends ContactFrame {
  time: number;
  speed: number;
  reducedMotion: boolean;
}

const FREE_STANDING = ["idle", "idleLook", "stroll", "walk", "tired", "stretch", "wave"];
/** Above this the character plays its walk clip; m/s. */
const LEAST_CLIP_SPEED = 0.2;
const MAX_WALK_RATE = 2.5;

function frameOf(given: MotionFrame): Frame {
  const { id = "idle", time, speed = 0, walking = speed > 0.1, reducedMotion = false } = given;
  const { transition = null, floorAnchor = null } = given;
  const standingTurn = given.standingTurn ?? (transition && standingActionTurn(transition));
  const anchor = id === "plant" ? activeAnchor(given) : (given.anchor ?? null);
  const dt = Math.max(0, given.dt);
  return {
    id,
    anchor,
    dt,
    transition,
    walking,
    floorAnchor,
    standingTurn,
    time,
    speed,
    reducedMotion,
  };
}

function scalesHold({ scalePins, live }: MotionState): boolean {
  const scaleChanges = scalePins.changes();
  const rejection = unsupported("pose-original-authored-scale-source-changed");
  live.authoredScaleRejection = scaleChanges.length ? { ...rejection, scaleChanges } : null;
  return !scaleChanges.length;
}

function modeOf({ id, anchor, transition, walking }: Frame): string {
  if (transition && standingActionTurn(transition)) return "transition:turn";
  if (transition) return `transition:${transition.entering ? "in" : "out"}`;
  return walking ? "walk" : `${id}:${anchor?.key ?? ""}`;
}

function keepsSettledPlant({ live }: MotionState, frame: Frame): boolean {
  const { id, anchor, walking, transition, dt } = frame;
  if (id !== "plant" || !anchor || walking || transition) return false;
  if (!live.settledPlant?.holdsFor(anchor)) return false;
  live.contactFrame = frame;
  live.plantDiagnostic = live.settledPlant.diagnostic;
  live.phase = live.mode === modeOf(frame) ? live.phase + dt : 0;
  live.mode = modeOf(frame);
  return true;
}

/** In the order in which they come off. The seat body is last: head and hands lie over its result. */
const OVERLAYS = [
  "walkArms",
  "surfaceHead",
  "surfaceHands",
  "standingTurn",
  "seatSupport",
  "bedEntry",
  "landing",
  "walkTerrain",
  "measuredBed",
  "standingFloor",
  "seatFeet",
  "bedLower",
  "adaptive",
  "bedUpper",
  "seatBody",
] as const;

function storeFrame({ live }: MotionState, frame: Frame, given: MotionFrame): void {
  const { id, anchor, transition, walking, standingTurn, floorAnchor = null } = frame;
  live.landingProgress = Number.isFinite(given.landingWeight) ? given.landingWeight! : null;
  const isFree =
    !standingTurn && !walking && !anchor && !transition && live.landingProgress === null;
  live.walkingFloorAnchor = walking && !standingTurn ? floorAnchor : null;
  live.standingFloorAnchor = isFree && FREE_STANDING.includes(id) ? floorAnchor : null;
  live.interactionFrame = given.interaction ?? null;
  live.contactFrame = frame;
  live.footPlantFloor = live.footPlantGeometry = live.plantSoleAnchor = null;
  // What was said of one plant mustn't be held against the next.
  if (id !== "plant" || walking || standingTurn) live.plantDiagnostic = null;
}

function enterMode({ live, ledger, body, parts, character }: MotionState, frame: Frame): void {
  if (live.mode === modeOf(frame)) {
    live.phase += frame.dt;
    return;
  }
  const from = ledger.slice();
  const { Hips } = character.bones;
  // A curved seat tilts the pelvis from wherever the blend leaves it, so its tilt mustn't be in there.
  if (Hips && parts.seatBody && !frame.walking && activeAnchor(frame)?.seatConstraint?.curved) {
    Hips.quaternion.toArray(from, LEDGER_WIDTH * body.bones.indexOf(Hips) + ROTATION_AT);
  }
  Object.assign(live, { mode: modeOf(frame), phase: 0, blend: { from, time: 0 } });
}

function sample(
  { character, scalePins, body, live }: MotionState,
  action: string,
  { dt, time, speed = 0 }: { dt: number; time: number; speed?: number },
  movement?: MovementHints,
): void {
  character.animate(dt, time, action, speed, false, movement);
  scalePins.restore();
  updateWorld(character.root);
  live.sampled = readBones(body.bones);
}

function sampleWalk(state: MotionState, { dt, time, speed }: Frame): void {
  const { character, body, parts } = state;
  const walk = character.locomotion.Walk;
  const clock = { dt, time, speed: Math.max(LEAST_CLIP_SPEED, speed) };
  // Switching to the clip sets its rate to 1.
  if (character.currentMotion !== "Walk") sample(state, "idle", { ...clock, dt: 0 });
  if (body.calibratedSpeed) {
    const rate = clamp(speed / body.calibratedSpeed, 0, MAX_WALK_RATE);
    walk?.setEffectiveTimeScale(rate);
  }
  if (walk && body.leftStrike !== null) {
    paceWalkClip(walk, body.leftStrike, parts.walkTerrain.diagnostic, dt);
  }
  sample(state, "idle", clock);
}

/** Samples the frames that get no layers of ours; false for all others. */
function sampleAuthored(state: MotionState, frame: Frame): boolean {
  const { character, live } = state;
  const { id, dt, time, anchor, transition, reducedMotion } = frame;
  const clip = presenceHumanMotion(id)?.clip;
  if (frame.standingTurn) sample(state, "idle", { dt, time });
  else if (transition) return false;
  else if (frame.walking) sampleWalk(state, frame);
  else if (clip && !anchor && character.hasMotion(clip)) {
    const held = Math.min(1.5, character.motionDuration(clip) / 2);
    sample(state, id, { dt, time }, { performanceTime: reducedMotion ? held : live.phase });
  } else if (id === "wave") sample(state, "wave", { dt, time: reducedMotion ? 0 : time });
  else return false;
  return true;
}

/** What the layers are laid on; false when a plant's contact can no longer be trusted. */
function sampleBase(state: MotionState, frame: Frame): boolean {
  const { anchor, transition, dt, time, reducedMotion } = frame;
  const skin = state.parts.plantSkinSafety;
  const touchesPlant = Boolean(anchor?.plantContact);
  if (touchesPlant && !skin.identity()) {
    state.live.plantDiagnostic = unsupported("plant-skin-or-rig-identity-changed");
    return false;
  }
  const base = (anchor || transition) && !isSeatTurn(transition) ? "rest" : "idle";
  sample(state, base, { dt, time: touchesPlant || reducedMotion ? 0 : time });
  if (touchesPlant) {
    skin.restoreMeasuredPoseScales();
    updateWorld(state.character.root);
  }
  return true;
}

function layTransition(state: MotionState, frame: Frame, transition: ContactTransition): void {
  const { character, body, live } = state;
  const { id, anchor } = frame;
  const { progress, entering, seatWeight, contactAnchor } = transition;
  if (isSeatTurn(transition)) return;
  if (id === "plant") {
    const reached = transition.support?.bodyProgress ?? progress;
    plantPose(state, anchor, smooth(entering ? reached : 1 - reached));
    return;
  }
  if (id === "sleep") {
    if (contactAnchor && Number.isFinite(seatWeight)) seated(state, contactAnchor, seatWeight!);
    return;
  }
  const seat = seatLike(id, anchor) ? anchor : live.lastSeat;
  if (!seat) return;
  const lowered = smooth(entering ? (progress - 0.12) / 0.88 : 1 - progress / 0.88);
  seated(state, seat, finiteOr(seatWeight, lowered));
  // After a turn in steps the body begins to move late, and must begin upright.
  const moved = transition.support?.bodyProgress ?? progress;
  const lean = Math.sin(moved * Math.PI);
  const spread = entering ? smooth(moved / 0.2) : 1;
  character.rotate("Spine", 0.16 * lean);
  for (const side of SIDES)
    character.rotate(`${side}Arm`, -0.22 * lean, 0, -0.08 * spread * body.signs[side]);
}

function layAction(state: MotionState, { id, anchor, reducedMotion }: Frame): void {
  const { body, live } = state;
  const isSeated = seatLike(id, anchor);
  if (anchor && isSeated) {
    seated(state, anchor);
    live.lastSeat = anchor;
  }
  const t = reducedMotion ? 0 : live.phase;
  if (id === "idle" || id === "idleLook" || id === "stroll") overlayIdle(body, t);
  else if (id === "stretch") overlayStretch(body, t);
  else if (id === "read") overlayRead(body, t);
  else if (id === "relax") overlayRelax(body, t, isSeated);
  else if (id === "tired") overlayTired(body, t);
  else if (id === "plant") plantPose(state, anchor, 1);
}

export function animate(state: MotionState, given: MotionFrame): void {
  const { live, parts, body } = state;
  const frame = frameOf(given);
  const { id, anchor, transition, floorAnchor } = frame;
  if (!scalesHold(state) || keepsSettledPlant(state, frame)) return;
  live.settledPlant = live.walkingFloorDiagnostic = null;
  if (frame.walking && !frame.standingTurn && !transition && floorAnchor) {
    parts.walkTerrain.useAcceptedSupport(floorAnchor);
  }
  for (const overlay of OVERLAYS) parts[overlay]?.restore();
  storeFrame(state, frame, given);
  enterMode(state, frame);
  if (live.sampled) writeBones(body.bones, live.sampled);

  const isAuthored = sampleAuthored(state, frame);
  if (!isAuthored) {
    if (!sampleBase(state, frame)) return;
    if (transition) layTransition(state, frame, transition);
    else layAction(state, frame);
  }
  finishFrame(state, frame);
  const hasArrived = !transition || (transition.entering && transition.progress >= 1);
  if (id === "plant" && anchor && !isAuthored && hasArrived) cacheSettledPlant(state, anchor);
}
