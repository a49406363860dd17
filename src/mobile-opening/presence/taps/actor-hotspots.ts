import type { TapPosition } from "../../scene/input/scene-gestures.ts";

const MARKER = "button.home-affordance";

const isUsable = (marker: Element) =>
  !marker.matches(":disabled") && !marker.closest("[hidden], [inert]");

function isPainted(element: Element | null): boolean {
  if (!element) return true;
  const { display, visibility, opacity } = getComputedStyle(element);
  const unseen = display === "none" || visibility !== "visible" || Number.parseFloat(opacity) === 0;
  return !unseen && isPainted(element.parentElement);
}

/** Whether the pointer is on the dot that one sees of a furniture marker, not just in its touch area. */
export function isPresenceFurnitureCoreHit(
  marker: Element | null | undefined,
  { clientX, clientY }: TapPosition,
): boolean {
  if (!marker || !isUsable(marker)) return false;
  if (marker.matches('[aria-hidden="true"], [aria-disabled="true"]')) return false;
  const mark = marker.querySelector(".home-affordance-symbol");
  if (!mark) return false;
  const { left, top, width, height } = mark.getBoundingClientRect();
  const x = (clientX - left - width / 2) / (width / 2);
  const y = (clientY - top - height / 2) / (height / 2);
  // A mark without a size gives no finite number, and so no hit.
  return x * x + y * y <= 1 + 1e-8 && isPainted(mark);
}

/** Gives a click in the unseen margin of a furniture marker to the actor behind it, if there is one. */
export function bindPresenceActorHotspots(
  viewport: HTMLElement,
  interactActorAt: (pointer: MouseEvent) => boolean,
  { signal }: { signal?: AbortSignal } = {},
): () => void {
  function arbitrate(click: MouseEvent) {
    const marker = (click.target as Element).closest(MARKER);
    // The keyboard's clicks have no count.
    if (click.defaultPrevented || !(click.detail > 0) || !marker || !isUsable(marker)) return;
    const onCore = (some: Element) => isPresenceFurnitureCoreHit(some, click);
    if (onCore(marker) || [...viewport.querySelectorAll(MARKER)].some(onCore)) return;
    if (interactActorAt(click) !== true) return;
    click.preventDefault();
    click.stopImmediatePropagation();
  }
  viewport.addEventListener("click", arbitrate, { capture: true, signal });
  return () => viewport.removeEventListener("click", arbitrate, { capture: true });
}
