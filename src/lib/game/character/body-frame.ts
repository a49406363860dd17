/** One frame of an actor's body: which mode it is in, and the layers of that mode in their order. */
import { type AnimationAction, LoopOnce, Vector3 } from "three";
import { clamp } from "../../numbers.ts";
import { motionDefinition } from "../motion/motion-catalog.ts";
import type { Character } from "./character.ts";
import { restorePose } from "./character-pose.ts";
import { SUPPORT_BONES } from "./character-rig.ts";
import { poseAction, poseAirborne, RUN_SPEED, WALK_SPEED } from "./procedural-pose.ts";
import { positionIn, updateWorld } from "./rig-space.ts";

export const LOCOMOTION_NAMES = ["Idle", "Walk", "Run", "Jump"] as const;
export type LocomotionName = (typeof LOCOMOTION_NAMES)[number];

export interface MovementHints {
  /** Lets a standing actor breathe and look around. */
  idleLife?: boolean;
  /** Counts only with the action "idle". */
  airborne?: boolean;
  /** In m/s upward. */
  jumpVelocity?: number;
  /** Shows the new pose at once: no fade between modes starts, and a running one is dropped. */
  settledPose?: boolean;
  /** The moment of a captured motion or an everyday gesture to show, in seconds. */
  performanceTime?: number;
  /** The caller will move more joints and call `syncAppearance` itself. */
  deferAppearanceSync?: boolean;
}

const FADE_SECONDS = 0.18;
const AIRBORNE_FADE_SECONDS = 0.1;
const MOTION_PREFIX = "motion:";

const point = new Vector3();

export const locomotionAt = (speed: number): LocomotionName =>
  speed > RUN_SPEED ? "Run" : speed > WALK_SPEED ? "Walk" : "Idle";

/** The height of the lowest foot or toe bone above the root's origin; infinite without any. */
export function lowestSupport({ root, bones }: Character): number {
  let lowest = Infinity;
  for (const name of SUPPORT_BONES) {
    const bone = bones[name];
    if (bone) lowest = Math.min(lowest, positionIn(root, bone, point).y);
  }
  return lowest;
}

/** Changes the mode and takes off what the last frame laid over its sampled pose. */
function enterMode(actor: Character, mode: string, fade: number, settled = false): void {
  if (settled) {
    actor.poseBlend = undefined;
  } else if (actor.poseMode && actor.poseMode !== mode) {
    // Before any action stops: stopping puts its bones back to where they were before it played.
    actor.poseBlend = { from: actor.capturePose(), elapsed: 0, duration: fade };
  }
  actor.poseMode = mode;
  if (mode !== "locomotion") actor.locomotionBlend.clear();
  if (actor.poseBlendTarget) restorePose(actor.poseBlendTarget);
  actor.poseBlendTarget = undefined;
  actor.gait.restore();
}

/** The neutral pose is also what a clip that starts from here leaves in the bones it doesn't drive. */
function stopClips(actor: Character): void {
  if (actor.currentMotion || actor.currentLibraryAction) actor.mixer.stopAllAction();
  actor.currentMotion = "";
  actor.currentLibraryAction = "";
  restorePose(actor.rest);
}

function liftOntoFloor(actor: Character): void {
  const { root, bones } = actor;
  const depth = actor.libraryFloor - lowestSupport(actor);
  if (!(depth > 0) || !bones.Hips) return;
  positionIn(root, bones.Hips, point).y += depth;
  bones.Hips.position.copy(bones.Hips.parent!.worldToLocal(root.localToWorld(point)));
  updateWorld(root);
}

function playLibrary(actor: Character, id: string, dt: number, performanceTime?: number): void {
  const action = actor.libraryActions.get(id)!;
  actor.gait.reset();
  if (id !== actor.currentLibraryAction) {
    stopClips(actor);
    action.reset().setEffectiveWeight(1).play();
    actor.currentLibraryAction = id;
  }
  if (performanceTime !== undefined) {
    const { duration } = action.getClip();
    const time = Math.max(0, performanceTime);
    action.time = action.loop === LoopOnce ? Math.min(time, duration) : time % duration;
  }
  actor.mixer.update(performanceTime === undefined ? dt : 0);
  actor.applyPoseBlend(dt);
  updateWorld(actor.root);
  liftOntoFloor(actor);
}

const hasSteps = (name: string) => name === "Walk" || name === "Run";

function switchLocomotion(actor: Character, name: LocomotionName, action: AnimationAction): void {
  const previous = actor.currentMotion ? actor.locomotion[actor.currentMotion] : undefined;
  const keepsStep = previous && hasSteps(actor.currentMotion) && hasSteps(name);
  const phase = keepsStep ? previous.time / previous.getClip().duration : 0;
  if (!previous) stopClips(actor);
  if (!actor.locomotionBlend.has(action)) action.reset().time = phase * action.getClip().duration;
  action.setEffectiveTimeScale(1).play();
  actor.locomotionBlend.to(action, FADE_SECONDS);
  actor.currentMotion = name;
}

function playLocomotion(actor: Character, name: LocomotionName, dt: number): void {
  const { locomotion, locomotionBlend: blend } = actor;
  const action = locomotion[name]!;
  if (name !== actor.currentMotion) switchLocomotion(actor, name, action);
  blend.update(dt);
  actor.mixer.update(dt);
  for (const key of LOCOMOTION_NAMES) {
    const other = locomotion[key];
    if (other !== action && other?.isRunning() && other.getEffectiveWeight() < 0.001) other.stop();
  }
  const run = locomotion.Run;
  actor.gait.apply(name, dt, run && blend.has(run) ? run.getEffectiveWeight() : 0);
  actor.applyPoseBlend(dt);
}

export function animateBodyFrame(
  actor: Character,
  dt: number,
  t: number,
  requested: string,
  speed: number,
  movement: MovementHints,
): void {
  const step = Math.max(0, dt);
  actor.actionTime = requested === actor.actionId ? actor.actionTime + step : 0;
  actor.actionId = requested;

  const listed = motionDefinition(requested)?.clip;
  const action = listed !== undefined && !actor.hasMotion(listed) ? "idle" : requested;
  const kneeling = (action === "propose" ? step : -step) / FADE_SECONDS;
  actor.kneelingWeight = clamp(actor.kneelingWeight + kneeling, 0, 1);

  const clipId = listed ?? (action.startsWith(MOTION_PREFIX) && action.slice(MOTION_PREFIX.length));
  if (clipId && actor.hasMotion(clipId)) {
    enterMode(actor, `library:${clipId}`, FADE_SECONDS, movement.settledPose);
    playLibrary(actor, clipId, dt, movement.performanceTime);
    return;
  }

  const airborne = action === "idle" && Boolean(movement.airborne);
  const name = airborne
    ? actor.locomotion.Jump && "Jump"
    : action === "idle" && locomotionAt(speed);
  const mode = name ? "locomotion" : airborne ? "jump" : `action:${action}`;
  enterMode(actor, mode, airborne ? AIRBORNE_FADE_SECONDS : FADE_SECONDS, movement.settledPose);
  if (name && actor.locomotion[name]) {
    playLocomotion(actor, name, dt);
    return;
  }

  // A rig that lacks this one clip would else find the last one still the blend's target.
  actor.locomotionBlend.clear();
  stopClips(actor);
  actor.gait.reset();
  if (airborne) poseAirborne(actor, (movement.jumpVelocity ?? 0) > 0);
  else poseAction(actor, action, t, speed, movement.performanceTime ?? actor.actionTime);
  actor.applyPoseBlend(dt);
}
