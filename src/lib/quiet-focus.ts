const SEEN_FOCUS = ":focus-visible:not([data-pointer-focus])";

/** Whether the last press was a key's. What it pressed may have gone before the keyboard is passed on. */
let cameByKey: boolean | undefined;
for (const type of ["keydown", "pointerdown"])
  globalThis.addEventListener?.(type, () => (cameByKey = type === "keydown"), true);

function endQuiet({ currentTarget }: Event): void {
  delete (currentTarget as HTMLElement).dataset.pointerFocus;
}

/**
 * Gives the keyboard to a surface as large as the screen, or to a sheet's first button. A ring round it shows
 * that at once to who came by key, and to others with their next key: the surface drops the mark then, and
 * when it loses the focus.
 */
export function focusQuietly(surface: HTMLElement): void {
  const { activeElement } = surface.ownerDocument;
  const isSeen = cameByKey ?? activeElement?.matches(SEEN_FOCUS);
  if (!isSeen) surface.dataset.pointerFocus = "true";
  for (const type of ["keydown", "blur"]) surface.addEventListener(type, endQuiet, true);
  surface.focus({ preventScroll: true });
}
