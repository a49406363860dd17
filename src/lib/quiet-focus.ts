/**
 * Gives the keyboard to a surface as large as the screen without drawing a ring round it. The surface
 * drops the mark with the next key, which so shows where the keyboard is, and when it loses the focus.
 */
export function focusQuietly(surface: HTMLElement): void {
  surface.dataset.pointerFocus = "true";
  surface.focus({ preventScroll: true });
}
