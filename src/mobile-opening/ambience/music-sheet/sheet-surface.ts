import { followVisiblePart, intersection, visibleViewport } from "../../../lib/visible-viewport.ts";

/** Lays the dialog over the visible part of the host, now and until the signal aborts. */
export function fitToHost(dialog: HTMLElement, host: HTMLElement, signal: AbortSignal): void {
  const view = host.ownerDocument.defaultView ?? window;
  const refit = () => {
    const box = intersection(host.getBoundingClientRect(), visibleViewport(view));
    for (const [side, pixels] of Object.entries(box)) dialog.style.setProperty(side, `${pixels}px`);
  };
  refit();
  followVisiblePart(host, refit, signal);
}

/** Keeps the dialog's input from the page, and lets nothing scroll but these parts and the slider. */
export function containInput(dialog: HTMLElement, parts: HTMLElement[], slider: HTMLElement): void {
  let touchY: number | undefined;

  function scroll(event: Event, down: number) {
    event.stopPropagation();
    const scrolls = (part: HTMLElement) =>
      part.contains(event.target as Node) &&
      (down > 0 ? part.scrollHeight - part.clientHeight - part.scrollTop > 1 : part.scrollTop > 0);
    if (!parts.some(scrolls) && event.target !== slider && event.cancelable) event.preventDefault();
  }

  function touched(event: TouchEvent) {
    // Two fingers magnify the page, which one finger then moves.
    const isPageMoved = event.touches.length > 1 || visibleViewport().scale > 1.01;
    if (isPageMoved) return event.stopPropagation();
    const before = touchY;
    touchY = event.touches[0]?.clientY;
    if (event.type === "touchmove") scroll(event, (before ?? touchY) - touchY);
  }

  const options = { passive: false };
  for (const type of ["click", "pointerdown", "keydown"])
    dialog.addEventListener(type, (event) => event.stopPropagation(), options);
  dialog.addEventListener("wheel", (event) => scroll(event, event.deltaY), options);
  dialog.addEventListener("touchstart", touched, { passive: true });
  dialog.addEventListener("touchmove", touched, options);
}
