const SEEN_FOCUS = ":focus-visible:not([data-pointer-focus])";

function endQuiet({ currentTarget }: Event): void {
  delete (currentTarget as HTMLElement).dataset.pointerFocus;
}

/**
 * Gives the keyboard to a surface as large as the screen. A ring round it shows that at once to who came
 * by key, and to others with their next key: the surface drops the mark then, and when it loses the focus.
 */
export function focusQuietly(surface: HTMLElement): void {
  const { activeElement } = surface.ownerDocument;
  if (!activeElement?.matches(SEEN_FOCUS)) surface.dataset.pointerFocus = "true";
  for (const type of ["keydown", "blur"]) surface.addEventListener(type, endQuiet, true);
  surface.focus({ preventScroll: true });
}
