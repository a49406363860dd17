export interface FramePacer {
  /** Whether to draw the frame at `now` (ms) so that about `requested` frames a second appear. */
  accept(now: number, requested?: number): boolean;
  reset(): void;
}

/** Displays tick a little early at times; such a frame still counts as due. */
const EARLY_MS = 0.5;

/** WebKit cuts the times of frames down to whole milliseconds, but for a last bit. */
const cutOffMs = (now: number) => (Math.abs(now - Math.round(now)) < 0.001 ? 1 : 0);

/**
 * The deadline after a frame at `now`, or undefined if that frame comes too early for `due`; all in ms.
 * Deadlines move by whole intervals, so that every display is sampled evenly, and forget what a stall missed.
 */
export function nextDeadline(now: number, due: number | undefined, fps: number) {
  if (due !== undefined && now < due - EARLY_MS - cutOffMs(now)) return undefined;
  const next = (due ?? now) + 1000 / fps;
  return next > now ? next : now + 1000 / fps;
}

/** For a renderer that owns its own animation-frame loop. Draws at 30 or 60 frames a second. */
export function createFramePacer(): FramePacer {
  let due: number | undefined;
  let target = 0;
  return {
    reset() {
      due = undefined;
      target = 0;
    },
    accept(now, requested = 60) {
      if (!Number.isFinite(now)) return false;
      const rate = requested === 30 ? 30 : 60;
      const next = nextDeadline(now, rate === target ? due : undefined, rate);
      if (next === undefined) return false;
      due = next;
      target = rate;
      return true;
    },
  };
}
