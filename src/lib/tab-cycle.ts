const FOCUSABLE = "button, input, summary, a[href]";

const reachable = (element: HTMLElement) =>
  element.tabIndex >= 0 &&
  !element.matches(":disabled, details:not([open]) > :not(summary) *") &&
  !element.closest("[inert], [hidden]") &&
  element.getClientRects().length > 0;

/** Keeps Tab inside `root`: from its last control to the first, and with Shift the other way round. */
export function cycleTab(event: KeyboardEvent, root: Element): void {
  if (event.key !== "Tab") return;
  const controls = [...root.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(reachable);
  if (event.shiftKey) controls.reverse();
  if (root.ownerDocument.activeElement !== controls.at(-1)) return;
  event.preventDefault();
  controls[0].focus();
}
