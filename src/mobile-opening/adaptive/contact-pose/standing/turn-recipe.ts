/** How a turn on the spot is timed. Pure: it poses nothing. */
import { Quaternion, Vector3 } from "three";
import { clamp } from "../../../../lib/numbers.ts";
import { smooth } from "../../../body/pose-curves.ts";
import { DEFAULT_HEIGHT, UP } from "../../../body/standing.ts";

/** Steps come in pairs: the foot on the inside of the turn opens, and the other closes up. */
export interface StandingTurnRecipe {
  schema: "original-standing-turn-v1";
  /** Radians; positive to the left. */
  angle: number;
  /** 0 when the turn is too small for a step. */
  steps: number;
  /** Seconds; feet come down at its multiples. */
  stepDuration: number;
  duration: number;
}

/** Radians that the hips make up for without a step. */
const LEAST_ANGLE = 0.2;
/** Radians that one pair of steps covers at most. */
const PAIR_ANGLE = 1.75;
const STEP_SECONDS = 0.38;

export function yawOf(rotation: Quaternion): number {
  const { x, z } = new Vector3(0, 0, 1).applyQuaternion(rotation.clone().normalize());
  return Math.atan2(x, z);
}

/** `from` and `to` are world orientations of the root. */
export function measurePresenceStandingTurn(
  { height = DEFAULT_HEIGHT }: { height?: number },
  from: Quaternion,
  to: Quaternion,
): StandingTurnRecipe {
  const difference = yawOf(to) - yawOf(from);
  const angle = Math.atan2(Math.sin(difference), Math.cos(difference));
  const steps = Math.abs(angle) > LEAST_ANGLE ? 2 * Math.ceil(Math.abs(angle) / PAIR_ANGLE) : 0;
  // A leg swings like a pendulum.
  const stepDuration = STEP_SECONDS * Math.sqrt(height / DEFAULT_HEIGHT);
  const duration = steps * stepDuration;
  return Object.freeze({
    schema: "original-standing-turn-v1",
    angle,
    steps,
    stepDuration,
    duration,
  });
}

/** The root's local orientation on the way; at progress 0 it is `from`, bit for bit. */
export function samplePresenceStandingTurnQuaternion(
  { angle, steps }: Pick<StandingTurnRecipe, "angle" | "steps">,
  from: Quaternion,
  progress: number,
  parentWorld?: Quaternion | null,
): Quaternion {
  if (!(progress > 0)) return from.clone();
  const pairs = Math.max(1, steps / 2);
  const done = clamp(progress, 0, 1) * pairs;
  const share = (Math.floor(done) + smooth(done % 1)) / pairs;
  const axis = parentWorld ? UP.clone().applyQuaternion(parentWorld.clone().invert()) : UP;
  return new Quaternion().setFromAxisAngle(axis, angle * share).multiply(from);
}
