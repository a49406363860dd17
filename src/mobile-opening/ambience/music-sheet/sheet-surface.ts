import { onPageEvent } from "../../../lib/page-events.ts";

/** Lays the dialog over the visible part of the host, now and until the signal aborts. */
export function fitToHost(dialog: HTMLElement, host: HTMLElement, signal: AbortSignal): void {
  const view = host.ownerDocument.defaultView ?? window;
  const refit = () => {
    const box = host.getBoundingClientRect();
    const {
      offsetLeft = 0,
      offsetTop = 0,
      width = view.innerWidth,
      height = view.innerHeight,
    } = view.visualViewport ?? {};
    const left = Math.max(box.left, offsetLeft);
    const top = Math.max(box.top, offsetTop);
    Object.assign(dialog.style, {
      left: `${left}px`,
      top: `${top}px`,
      width: `${Math.max(0, Math.min(box.right, offsetLeft + width) - left)}px`,
      height: `${Math.max(0, Math.min(box.bottom, offsetTop + height) - top)}px`,
    });
  };
  refit();
  for (const target of [view, view.visualViewport])
    for (const type of ["resize", "scroll"]) target?.addEventListener(type, refit, { signal });
  onPageEvent("marquil:opening-viewport-commit", refit, { signal, target: host });
  const observer = new ResizeObserver(refit);
  observer.observe(host);
  signal.addEventListener("abort", () => observer.disconnect());
}

/** Keeps the dialog's input from the page, and lets nothing scroll but the list and the slider. */
export function containInput(dialog: HTMLElement, list: HTMLElement, slider: HTMLElement): void {
  let touchY: number | undefined;

  function scroll(event: Event, down: number) {
    event.stopPropagation();
    const room =
      down > 0 ? list.scrollHeight - list.clientHeight - list.scrollTop > 1 : list.scrollTop > 0;
    const scrollsList = room && list.contains(event.target as Node);
    if (!scrollsList && event.target !== slider && event.cancelable) event.preventDefault();
  }

  function touched(event: TouchEvent) {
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
