import { onPageEvent, sendPageEvent } from "../../lib/page-events.ts";
import { tabStorage } from "../../lib/storage.ts";
import { GUEST_CHOICE_KEY, isEntryReason } from "./startup-policy.ts";

/** The start-up's layers and the sign-in sheet: while one of them is there, the visitor is not. */
const IN_THE_WAY = ".dravenly-startup, .dravenly-startup-landing";
const LOGIN_SHEET = "dialog.mobile-login-sheet[open]";

/**
 * Announces once, with `marquil:startup-location-ready`, that the visitor has arrived: the question
 * of the account is settled and nothing of the start-up covers the page. `allow` settles it.
 */
export function startupLocationHandoff(
  host: HTMLElement,
  { skipLogin = false }: { skipLogin?: boolean } = {},
): { allow(): void } {
  const root = document.documentElement;
  const presence = new AbortController();
  const { signal } = presence;
  let decided = skipLogin;

  const hasArrived = () =>
    decided &&
    !document.hidden &&
    root.dataset.tolvaneOpeningGate !== "pending" &&
    root.dataset.tolvaneEntryLoginPending !== "true" &&
    !host.querySelector(IN_THE_WAY) &&
    !document.querySelector(LOGIN_SHEET);
  const check = () => {
    if (signal.aborted || !hasArrived()) return;
    presence.abort();
    host.dataset.startupLocationReady = "true";
    sendPageEvent("marquil:startup-location-ready");
  };
  const allow = () => {
    decided = true;
    queueMicrotask(check);
  };

  const changes = new MutationObserver(check);
  changes.observe(root, {
    attributeFilter: ["data-tolvane-opening-gate", "data-tolvane-entry-login-pending"],
  });
  changes.observe(host, { childList: true });
  signal.addEventListener("abort", () => changes.disconnect());
  onPageEvent(
    "marquil:startup-enter",
    (detail) => {
      if (!isEntryReason(detail?.reason)) return;
      if (detail.reason === "guest") tabStorage.set(GUEST_CHOICE_KEY, "browse");
      allow();
    },
    { signal },
  );
  onPageEvent("marquil:entry-login-settled", allow, { signal });
  onPageEvent("marquil:login-hidden", check, { signal });
  window.addEventListener("pageshow", check, { signal });
  document.addEventListener("visibilitychange", check, { signal });
  window.addEventListener(
    "pagehide",
    ({ persisted }) => {
      if (!persisted) presence.abort();
    },
    { signal },
  );
  queueMicrotask(check);
  return { allow };
}
