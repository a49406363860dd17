import { deploymentOrigins } from "../../distribution/deployment-origins.ts";

/** What the phone shell may put on the window before the page's scripts run. */
export interface NativeIntroGlobals {
  __TOLVANE_ENTRY_LOGIN_PENDING__?: boolean;
  __TOLVANE_INTRO_HANDOFF__?: {
    pendingLogin?(): boolean;
    /** True once: the shell has already played the intro. */
    take?(): boolean;
    theme?(): string;
  };
  __TOLVANE_PRECONSENT_INTRO_PLAYED__?: boolean;
  __TOLVANE_PRECONSENT_THEME__?: string;
}

/** Takes over from the phone shell's own intro, so that the page does not play its film again. */
export function takeNativeIntro(window: Window & NativeIntroGlobals): void {
  try {
    if (window.top !== window || window.location.origin !== deploymentOrigins.nativeApp) return;
    const root = window.document.documentElement;
    const handoff = window.__TOLVANE_INTRO_HANDOFF__;
    if (window.__TOLVANE_ENTRY_LOGIN_PENDING__ === true || handoff?.pendingLogin?.() === true) {
      root.setAttribute("data-tolvane-entry-login-pending", "true");
    }
    if (window.__TOLVANE_PRECONSENT_INTRO_PLAYED__ !== true && handoff?.take?.() === true) {
      window.__TOLVANE_PRECONSENT_INTRO_PLAYED__ = true;
    }
    if (window.__TOLVANE_PRECONSENT_INTRO_PLAYED__ !== true) return;
    root.setAttribute("data-tolvane-launch-terminal", "true");
    const theme = window.__TOLVANE_PRECONSENT_THEME__ || handoff?.theme?.();
    if (theme === "day" || theme === "night") {
      root.setAttribute("data-tolvane-native-opening-theme", theme);
    }
  } catch {
    // Without a hand-off the page's own launch film owns the entrance.
  }
}
