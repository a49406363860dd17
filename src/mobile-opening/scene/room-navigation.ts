/**
 * Turns pointer events on one element into room steps and swallows the click that a browser sends
 * after a drag. Pointers enter `held` on the way down and leave it once on the way up; the
 * gesture's flags last until the set is empty. Only the click deadline outlives the gesture,
 * because the click comes after the last pointer has gone.
 */
export interface RoomNavigation {
  reset(): void;
  dispose(): void;
}

/**
 * A pointer that strays up to 9 px from the origin still counts as a tap, and its click goes
 * through.
 */
const SLOP = 9;
/** A swipe must be longer than this, in pixels. */
const MIN_SWIPE = 28;
const CLICK_SUPPRESSION_MS = 500;

/**
 * A strip where a vertical swipe with one finger steps to the next room (1, upwards) or the previous
 * one (-1). The wheel never steps rooms. It is for other hosts: on the home screen `feed/swipe/` owns
 * the strip.
 */
export function bindRoomNavigation(
  region: HTMLElement,
  {
    step,
    onWheel,
    now = () => performance.now(),
  }: {
    step(direction: 1 | -1): void;
    onWheel?(event: WheelEvent): void;
    now?(): number;
  },
): RoomNavigation {
  const held = new Set<number>();
  const listeners = new AbortController();
  let origin = { x: 0, y: 0 };
  let moved = false;
  let several = false;
  let suppressedUntil = 0;

  // Leaves `suppressedUntil` alone: `onEnd` sets it just before calling this, and the click is
  // still to come.
  function reset() {
    held.clear();
    moved = false;
    several = false;
  }

  const offset = ({ clientX, clientY }: PointerEvent) => ({
    dx: clientX - origin.x,
    dy: clientY - origin.y,
  });
  const isFar = (event: PointerEvent) => {
    const { dx, dy } = offset(event);
    return Math.hypot(dx, dy) > SLOP;
  };

  function onDown(event: PointerEvent) {
    if (event.pointerType === "mouse" && event.button !== 0) return;
    // The first finger sets the origin for the whole gesture; later fingers are measured from it
    // too.
    if (held.size === 0) origin = { x: event.clientX, y: event.clientY };
    else several = true;
    held.add(event.pointerId);
    const button = event.target instanceof Element ? event.target.closest("button") : null;
    try {
      (button ?? region).setPointerCapture(event.pointerId);
    } catch {
      // The pointer has gone meanwhile.
    }
  }

  function onMove(event: PointerEvent) {
    if (held.has(event.pointerId) && isFar(event)) moved = true;
  }

  function onEnd(event: PointerEvent) {
    // A pointerup is followed by lostpointercapture for the same pointer. The second event finds
    // the id gone and stops here, so one swipe steps once.
    if (!held.delete(event.pointerId)) return;
    const { dx, dy } = offset(event);
    const lifted = event.type === "pointerup";
    if (moved || several || !lifted || isFar(event)) suppressedUntil = now() + CLICK_SUPPRESSION_MS;
    // Read before `reset` clears `several`. A move of (10, -29) steps by 1, since 29 > 28 and 29 >
    // 10; (50, -40) is mostly sideways and doesn't step.
    const swiped = lifted && !several && Math.abs(dy) > MIN_SWIPE && Math.abs(dy) > Math.abs(dx);
    if (held.size === 0) reset();
    if (swiped) step(dy < 0 ? 1 : -1);
  }

  function onClick(event: MouseEvent) {
    // A click from the keyboard or from `click()` has detail 0 and is never held back.
    if (event.detail === 0 || now() >= suppressedUntil) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  const { signal } = listeners;
  region.addEventListener("pointerdown", onDown, { signal });
  region.addEventListener("pointermove", onMove, { signal });
  region.addEventListener("pointerup", onEnd, { signal });
  region.addEventListener("pointercancel", onEnd, { signal });
  region.addEventListener("lostpointercapture", onEnd, { signal });
  // Capturing lets this run before the listeners of elements inside the region, so a blocked click
  // doesn't reach their buttons.
  region.addEventListener("click", onClick, { capture: true, signal });
  region.addEventListener(
    "wheel",
    (event) => {
      event.preventDefault();
      event.stopPropagation();
      onWheel?.(event);
    },
    { passive: false, signal },
  );

  return {
    reset,
    dispose() {
      listeners.abort();
      reset();
    },
  };
}
