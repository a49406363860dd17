import { Euler, MathUtils, Quaternion, Vector3 } from "three";
import { clamp, finiteOr } from "../../../lib/numbers.ts";
import type { MotionPhase, ShufflePhase } from "./sphere-types.ts";

/** What the globe does by itself. `speed` is in radians a second. */
export const SPHERE_AMBIENT = Object.freeze({
  speed: 0.045,
  pauseMs: 2800,
  rampMs: 1800,
  intervalMs: 8000,
  fadeOutMs: 1800,
  fadeInMs: 2800,
});

export const MAX_STEP_MS = 64;
export const SHUFFLE_MS = 650;
const SHUFFLE_SWAP = 0.22;
const RADIANS_PER_PX = 0.006;
const VELOCITY_FILTER_MS = 35;
/** Radians a second. */
const MAX_SPEED = 4;
const REST_SPEED = 0.025;
const DECAY_PER_SECOND = 4.8;

export type Orientation = [x: number, y: number, z: number, w: number];

export interface SphereMotion {
  quaternion: Orientation;
  /** Radians a second about the screen's axes: x points right, y up. */
  velocity: { x: number; y: number };
  phase: MotionPhase;
}

export const speedOf = ({ velocity }: SphereMotion) => Math.hypot(velocity.x, velocity.y);

const tuple = ({ x, y, z, w }: Quaternion): Orientation => [x, y, z, w];
const stepSeconds = (deltaMs: number) => clamp(finiteOr(deltaMs, 0), 0, MAX_STEP_MS) / 1000;
const still = ({ quaternion }: Pick<SphereMotion, "quaternion">, phase: MotionPhase = "idle") => ({
  quaternion,
  velocity: { x: 0, y: 0 },
  phase,
});

/** The orientation after a turn about the screen's axes. */
function rotate({ quaternion }: SphereMotion, x: number, y: number): Orientation {
  const amount = Math.hypot(x, y);
  if (amount === 0) return quaternion;
  const turn = new Quaternion().setFromAxisAngle(new Vector3(x / amount, y / amount, 0), amount);
  return tuple(turn.multiply(new Quaternion(...quaternion)).normalize());
}

export function createSphereMotion(quaternion: Orientation = [0, 0, 0, 1]): SphereMotion {
  return still({ quaternion: tuple(new Quaternion(...quaternion).normalize()) });
}

/** At rest, with this point of the unit sphere towards the visitor and the rooms around it upright. */
export function motionFacing([x, y, z]: readonly number[]): SphereMotion {
  const turn = new Euler(Math.atan2(y, Math.hypot(x, z)), -Math.atan2(x, z), 0);
  return createSphereMotion(tuple(new Quaternion().setFromEuler(turn)));
}

export function beginSphereDrag(motion: SphereMotion): SphereMotion {
  return still(motion, "dragging");
}

/** `dx` and `dy` are the pointer's pixels since its last event, y downwards. */
export function dragSphereMotion(
  motion: SphereMotion,
  dx: number,
  dy: number,
  deltaMs: number,
): SphereMotion {
  if (motion.phase !== "dragging" || !Number.isFinite(dx) || !Number.isFinite(dy)) return motion;
  const [aboutX, aboutY] = [RADIANS_PER_PX * dy, RADIANS_PER_PX * dx];
  const elapsed = Math.max(1, finiteOr(deltaMs, 16));
  const blend = 1 - Math.exp(-elapsed / VELOCITY_FILTER_MS);
  const x = MathUtils.lerp(motion.velocity.x, (aboutX * 1000) / elapsed, blend);
  const y = MathUtils.lerp(motion.velocity.y, (aboutY * 1000) / elapsed, blend);
  const cap = Math.min(1, MAX_SPEED / Math.hypot(x, y));
  return {
    quaternion: rotate(motion, aboutX, aboutY),
    velocity: { x: x * cap, y: y * cap },
    phase: "dragging",
  };
}

/** `stale`: the finger had come to rest before it lifted. */
export function releaseSphereDrag(
  motion: SphereMotion,
  { cancelled = false, reducedMotion = false, stale = false } = {},
): SphereMotion {
  if (cancelled || reducedMotion || stale || speedOf(motion) < REST_SPEED) return still(motion);
  return { ...motion, phase: "inertia" };
}

/** Coasts by the exact integral of the decaying speed, so the way doesn't depend on the frame rate. */
export function advanceSphereMotion(motion: SphereMotion, deltaMs: number): SphereMotion {
  const seconds = stepSeconds(deltaMs);
  if (motion.phase !== "inertia" || seconds === 0) return motion;
  const decay = Math.exp(-DECAY_PER_SECOND * seconds);
  const travel = (1 - decay) / DECAY_PER_SECOND;
  const { x, y } = motion.velocity;
  const next: SphereMotion = {
    quaternion: rotate(motion, x * travel, y * travel),
    velocity: { x: x * decay, y: y * decay },
    phase: "inertia",
  };
  return speedOf(next) < REST_SPEED ? still(next) : next;
}

export function advanceSphereAmbient(
  motion: SphereMotion,
  deltaMs: number,
  idleMs: number,
  enabled = true,
): SphereMotion {
  const { speed, pauseMs, rampMs } = SPHERE_AMBIENT;
  if (!enabled || motion.phase !== "idle" || idleMs <= pauseMs) return motion;
  const ramp = MathUtils.smoothstep(idleMs, pauseMs, pauseMs + rampMs);
  const travel = stepSeconds(deltaMs) * speed * ramp;
  return { ...motion, quaternion: rotate(motion, 0.12 * travel, travel) };
}

export interface ShuffleFrame {
  progress: number;
  /** The new batch is due. */
  swap: boolean;
  complete: boolean;
  reveal: number;
  collapse: number;
  phase: ShufflePhase;
}

/** A shuffle contracts the globe, swaps the rooms, and lets the new ones grow in. */
export function sphereShuffleFrame(elapsed: number, duration = SHUFFLE_MS): ShuffleFrame {
  const progress = clamp(elapsed / duration, 0, 1);
  if (progress < SHUFFLE_SWAP) {
    const collapse = (progress / SHUFFLE_SWAP) ** 2;
    return { progress, swap: false, complete: false, reveal: 1, collapse, phase: "contract" };
  }
  const reveal = (progress - SHUFFLE_SWAP) / (1 - SHUFFLE_SWAP);
  const complete = progress >= 1;
  const phase = complete ? "idle" : "reveal";
  return { progress, swap: true, complete, reveal, collapse: (1 - reveal) ** 3, phase };
}
