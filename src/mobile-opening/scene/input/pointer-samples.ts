import { clamp } from "../../../lib/numbers.ts";
import { isRecord } from "../../../lib/strict-records.ts";

/** Pixels in a fixed screen frame, y growing downwards; times in ms. */
export interface PointerSample {
  id: string | number;
  x: number;
  y: number;
  time?: number;
  timeStamp?: number;
  /** "pan" moves the room with one finger; anything else orbits. */
  mode?: string;
}

/** A held pointer where it was last seen. */
export interface HeldPointer {
  x: number;
  y: number;
  time: number | undefined;
  pan: boolean;
}

const MAX_POSITION = 1e6;

export function isPointerSample(sample: unknown): sample is PointerSample {
  if (!isRecord(sample)) return false;
  const { id, x, y } = sample;
  return (
    (typeof id === "string" || Number.isFinite(id)) && Number.isFinite(x) && Number.isFinite(y)
  );
}

export function sampleTime({ time, timeStamp }: { time?: number; timeStamp?: number }) {
  return [time, timeStamp].find(Number.isFinite);
}

export function heldPointer(sample: PointerSample): HeldPointer {
  return {
    x: clamp(sample.x, -MAX_POSITION, MAX_POSITION),
    y: clamp(sample.y, -MAX_POSITION, MAX_POSITION),
    time: sampleTime(sample),
    pan: sample.mode === "pan",
  };
}

/** Midpoint and distance of the first two pointers. */
export function pinchOf([a, b]: readonly HeldPointer[]) {
  return { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2, distance: Math.hypot(b.x - a.x, b.y - a.y) };
}
