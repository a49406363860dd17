import { clamp } from "../../../lib/numbers.ts";
import type { OrbitSettings } from "./orbit-settings.ts";

/** How fast a finger turns the view, estimated from its samples. */
export interface OrbitDrive {
  /** rad/s */
  yaw: number;
  pitch: number;
  /** False until samples with usable times came; then there is nothing to throw. */
  timed: boolean;
  /** Seconds since the last orbit input. */
  age: number;
  /** Time of that input, ms. */
  lastInput: number | undefined;
}

/** Seconds in which a resting finger's speed fades. */
const FADE = 0.055;
/** Above this speed, rad/s, a flick passes the detents. */
const FLICK = 2.6;

export const NO_DRIVE: Readonly<OrbitDrive> = {
  yaw: 0,
  pitch: 0,
  timed: false,
  age: 0,
  lastInput: undefined,
};

/** Takes in a move of `seconds` at `yaw` and `pitch` radians. A first one, or one after a pause, replaces the estimate. */
export function driveAfter(
  drive: Readonly<OrbitDrive>,
  { yaw, pitch, seconds, time }: { yaw: number; pitch: number; seconds: number; time?: number },
): OrbitDrive {
  if (!(seconds > 0)) return { ...NO_DRIVE, lastInput: time };
  const span = clamp(seconds, 1 / 240, 60);
  const blend = drive.timed && seconds < 0.16 ? 1 - Math.exp(-span / 0.025) : 1;
  return {
    yaw: drive.yaw + (clamp(yaw / span, -10, 10) - drive.yaw) * blend,
    pitch: drive.pitch + (clamp(pitch / span, -4, 4) - drive.pitch) * blend,
    timed: true,
    age: 0,
    lastInput: time,
  };
}

/** What is left of the drive's speed by now, as a share. */
export function driveShare({ timed, age }: Readonly<OrbitDrive>): number {
  return timed ? Math.exp(-age / FADE) : 0;
}

/** The detent within `radius` of a yaw. Yaw stays unwrapped, so no turn goes the long way. */
export function detentNear(yaw: number, step: number, radius: number): number | undefined {
  const nearest = Math.floor(yaw / step + 0.5) * step;
  return Math.abs(yaw - nearest) <= radius ? nearest : undefined;
}

/** The detent that holds `yaw` now. It lets go later than it catches, so that it doesn't chatter. */
export function detentFor(
  yaw: number,
  held: number | undefined,
  drive: Readonly<OrbitDrive>,
  settings: Readonly<OrbitSettings>,
): number | undefined {
  const step = settings.yawSnapStepRadians;
  if (step === 0 || Math.abs(drive.yaw) * driveShare(drive) > FLICK) return;
  const exit = Math.min(settings.yawSnapExitRadians, step / 2);
  if (held !== undefined && Math.abs(yaw - held) <= exit) return held;
  return detentNear(yaw, step, Math.min(settings.yawSnapEnterRadians, step / 2));
}
