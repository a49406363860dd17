export interface FramePacer {
  /** Whether to draw the frame at `now` (ms) so that about `requested` frames a second appear. */
  accept(now: number, requested?: number): boolean;
  reset(): void;
}

/** Displays tick a little early at times; such a frame still counts as due. */
const EARLY_MS = 0.5;

/** For a renderer that owns its own animation-frame loop. Draws at 30 or 60 frames a second. */
export function createFramePacer(): FramePacer {
  let due: number | null = null;
  let target = 0;
  return {
    reset() {
      due = null;
      target = 0;
    },
    accept(now, requested = 60) {
      if (!Number.isFinite(now)) return false;
      const rate = requested === 30 ? 30 : 60;
      if (rate !== target) {
        due = null;
        target = rate;
      }
      if (due !== null && now < due - EARLY_MS) return false;
      const next = (due ?? now) + 1000 / rate;
      due = next > now ? next : now + 1000 / rate;
      return true;
    },
  };
}
