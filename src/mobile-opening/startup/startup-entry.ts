/**
 * Runs once in every opening page, after its styles: shows the start-up overlay where it is due and
 * tells the launch cover, in every case, that the page may be uncovered.
 */
import { onPageEvent, sendPageEvent } from "../../lib/page-events.ts";
import { tabStorage } from "../../lib/storage.ts";
import { startupLocationHandoff } from "./startup-location.ts";
import { mountDravenlyStartup, type StartupSession } from "./startup-overlay.ts";
import { GUEST_CHOICE_KEY, SEEN_KEY } from "./startup-policy.ts";

interface StartupPlan {
  showOverlay: boolean;
  /** The film was seen, here or in the phone shell. */
  filmAlreadyPlayed: boolean;
  /** Visitors without an account are asked to sign in. */
  autoLogin: boolean;
  /** The visitor came for one room and gets it without a way through the planet. */
  directRoom: boolean;
  miniProgram: boolean;
  /** No sign-in has to be waited for. */
  skipLogin: boolean;
}

const ROOM_KEYS = ["room", "source", "id", "p", "publication_id"];
const LOCAL_HOSTS = ["localhost", "127.0.0.1", "[::1]"];
const SESSIONS = ["anonymous", "authenticated", "unavailable"];

function planStartup({ hostname, search, hash }: Location, root: HTMLElement): StartupPlan {
  const query = new URLSearchParams(search);
  const preview = LOCAL_HOSTS.includes(hostname) ? query.get("startup") : null;
  const replay = preview === "preview";
  const directRoom =
    ROOM_KEYS.some((key) => query.has(key)) ||
    new URLSearchParams(hash.slice(1)).has("marquil-share");
  const miniProgram = query.has("miniapp");
  const pendingLogin = !miniProgram && root.dataset.tolvaneEntryLoginPending === "true";
  const autoLogin = !miniProgram && (!directRoom || pendingLogin);
  const seen = tabStorage.get(SEEN_KEY) === "seen";
  const dismissed = tabStorage.get(GUEST_CHOICE_KEY) === "browse";
  const showOverlay =
    preview !== "off" && (!seen || replay || pendingLogin || (!dismissed && autoLogin));
  return {
    showOverlay,
    filmAlreadyPlayed: (seen && !replay) || root.dataset.tolvaneLaunchTerminal === "true",
    autoLogin,
    directRoom,
    miniProgram,
    skipLogin: !pendingLogin && (!autoLogin || !showOverlay),
  };
}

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

const host = document.querySelector<HTMLElement>(".phone");
const viewport = document.getElementById("viewport");
const root = document.documentElement;

if (host && viewport) {
  const plan = planStartup(location, root);
  const { allow } = startupLocationHandoff(host, plan);
  if (plan.showOverlay) showStartup(host, viewport, plan, allow);
}
root.dataset.tolvaneStartupAttached = "true";
sendPageEvent("tolvane:startup-cover-ready");
