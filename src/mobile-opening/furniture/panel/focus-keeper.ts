const isUsable = (control: HTMLElement) =>
  !control.matches(":disabled") && control.isConnected && !control.closest("[hidden]");

/**
 * A control that is disabled or hidden drops the focus to the page, as an arrow does while its page
 * turns. The card holds it meanwhile, and hands it back. Call the result after every change.
 */
export function keepFocusIn(card: HTMLElement): () => void {
  const page = card.ownerDocument;
  let last: HTMLElement | undefined;
  card.tabIndex = -1;
  card.addEventListener("focusin", ({ target }) => {
    if (target !== card) last = target as HTMLElement;
  });
  card.addEventListener("focusout", ({ target }) => {
    // The visitor has left it.
    if (target === last && isUsable(last)) last = undefined;
  });

  return () => {
    if (card.hidden) last = undefined;
    if (!last) return;
    const focused = page.activeElement;
    if (![last, card, page.body].some((one) => one === focused)) return;
    const holder = isUsable(last) ? last : card;
    if (holder !== focused) holder.focus({ preventScroll: true });
  };
}
