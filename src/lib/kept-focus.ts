/** A button that its own press disables or hides would drop a keyboard's focus: `next` takes it over. */
export function passFocus(pressed: HTMLElement, next: HTMLElement | null): void {
  if (pressed.matches(":focus-visible")) next?.focus({ preventScroll: true });
}

/**
 * For a button that is disabled while its press is answered. Call the answer once it is enabled again:
 * a keyboard's focus comes back to it, unless the visitor has taken that elsewhere.
 */
export function keepFocus(pressed: HTMLElement): () => void {
  const isKeyed = pressed.matches(":focus-visible");
  return () => {
    const { activeElement, body } = document;
    // What has just been hidden still counts as focused until the next picture.
    const isDropped = activeElement === body || activeElement?.getClientRects().length === 0;
    if (isKeyed && isDropped) pressed.focus({ preventScroll: true });
  };
}
