export interface TapPoint {
  id: string | number;
  /** Pixels. */
  x: number;
  y: number;
  /** Milliseconds. */
  time: number;
}

export interface DoubleTapRecognizer {
  down(point: TapPoint, eligible?: boolean): void;
  move(point: TapPoint): void;
  /** True when this release completes a double tap. */
  up(point: TapPoint, cancelled?: boolean): boolean;
  cancel(): void;
}

function isValid({ x, y, time }: TapPoint): boolean {
  return Number.isFinite(x) && Number.isFinite(y) && Number.isFinite(time);
}

function within(a: TapPoint, b: TapPoint, distance: number): boolean {
  return Math.hypot(a.x - b.x, a.y - b.y) <= distance;
}

/** Whether `later` follows `earlier` by at most `limit` ms. */
function soonAfter(earlier: TapPoint, later: TapPoint, limit: number): boolean {
  return later.time >= earlier.time && later.time - earlier.time <= limit;
}

/**
 * Recognises two short, still taps near each other. Single taps are its caller's business.
 * `interval` and `hold` in ms, `slop` and `radius` in pixels.
 */
export function createDoubleTap({
  interval = 320,
  hold = 260,
  slop = 12,
  radius = 32,
} = {}): DoubleTapRecognizer {
  const held = new Set<string | number>();
  let candidate: TapPoint | undefined;
  let previous: TapPoint | undefined;

  function drop() {
    candidate = undefined;
    previous = undefined;
  }

  function cancel() {
    held.clear();
    drop();
  }

  return {
    down(point, eligible = true) {
      if (!isValid(point)) return cancel();
      held.add(point.id);
      if (held.size > 1 || !eligible) return drop();
      candidate = { ...point };
      if (previous && !soonAfter(previous, point, interval)) previous = undefined;
    },
    move(point) {
      if (candidate?.id !== point.id) return;
      if (!isValid(point) || !within(candidate, point, slop)) drop();
    },
    up(point, cancelled = false) {
      if (!held.delete(point.id)) return false;
      const start = candidate;
      const last = previous;
      drop();
      const isTap =
        !cancelled &&
        held.size === 0 &&
        start?.id === point.id &&
        isValid(point) &&
        soonAfter(start, point, hold) &&
        within(start, point, slop);
      if (!isTap) return false;
      if (last && soonAfter(last, point, interval) && within(last, point, radius)) return true;
      previous = { ...point };
      return false;
    },
    cancel,
  };
}
