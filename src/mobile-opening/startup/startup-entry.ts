/**
 * Runs once in every opening page, after its styles: shows the start-up overlay where it is due and
 * tells the launch cover, in every case, that the page may be uncovered.
 */
import { onPageEvent, sendPageEvent } from "../../lib/page-events.ts";
import { tabStorage } from "../../lib/storage.ts";
import { startupLocationHandoff } from "./startup-location.ts";
import { mountDravenlyStartup, type StartupSession } from "./startup-overlay.ts";
import { planStartup, type StartupPlan } from "./startup-plan.ts";
import { GUEST_CHOICE_KEY, SEEN_KEY } from "./startup-policy.ts";

const SESSIONS = ["anonymous", "authenticated", "unavailable"];

function showStartup(
  host: HTMLElement,
  viewport: HTMLElement,
  plan: StartupPlan,
  onDecided: () => void,
): void {
  const { dataset } = document.documentElement;
  const nativeTheme = dataset.tolvaneNativeOpeningTheme;
  const isThemeKnown = nativeTheme === "day" || nativeTheme === "night";
  const listeners = new AbortController();
  const { signal } = listeners;

  host.dataset.startupSession = "pending";
  const overlay = mountDravenlyStartup(host, {
    viewport,
    theme: (isThemeKnown ? nativeTheme : dataset.theme) === "night" ? "night" : "day",
    miniProgram: plan.miniProgram,
    returnToPlanet: !plan.directRoom,
    filmAlreadyPlayed: plan.filmAlreadyPlayed,
    session: "unknown",
    onLogin: plan.autoLogin ? () => sendPageEvent("marquil:startup-login-request") : undefined,
    onDispose() {
      delete host.dataset.startupSession;
      delete host.dataset.startupLogin;
      listeners.abort();
    },
    onFinish(_reason, { autoLogin, session }) {
      if (!autoLogin || session === "authenticated") onDecided();
      tabStorage.set(SEEN_KEY, "seen");
      sendPageEvent("marquil:startup-finished");
    },
  });
  onPageEvent(
    "marquil:startup-session",
    (detail) => {
      const status = detail?.status ?? "";
      const session = SESSIONS.includes(status) ? (status as StartupSession) : "unknown";
      overlay.setSession(session, detail?.region, detail?.platform);
    },
    { signal },
  );
  onPageEvent(
    "marquil:login-visible",
    () => {
      if (host.dataset.startupLogin === "requested") overlay.handoff();
    },
    { signal },
  );
  sendPageEvent("marquil:startup-prepare");
}

/** A later start there has no film, but a cover that looks like the mini-program around it. */
const coverMiniProgram = (host: HTMLElement) =>
  import("../social/mini-program/mini-startup.ts").then(
    ({ mountMiniStartup }) => {
      // After the home screen nothing might take it away again.
      if (host.dataset.roomEntryReady !== "true") mountMiniStartup();
    },
    () => {},
  );

const host = document.querySelector<HTMLElement>(".phone");
const viewport = document.getElementById("viewport");
const root = document.documentElement;

if (host && viewport) {
  const plan = planStartup({
    address: location,
    seen: tabStorage.get(SEEN_KEY) === "seen",
    guestChosen: tabStorage.get(GUEST_CHOICE_KEY) === "browse",
    nativeLoginPending: root.dataset.tolvaneEntryLoginPending === "true",
    nativeIntroPlayed: root.dataset.tolvaneLaunchTerminal === "true",
  });
  const { allow } = startupLocationHandoff(host, plan);
  if (plan.showOverlay) showStartup(host, viewport, plan, allow);
  else if (plan.miniProgram) void coverMiniProgram(host);
}
root.dataset.tolvaneStartupAttached = "true";
sendPageEvent("tolvane:startup-cover-ready");
