import { onPageEvent } from "../lib/page-events.ts";
import {
  displayLanguage,
  refreshDisplayLanguage,
  storedDisplayPreference,
} from "./display-language.ts";
import { resolveDisplayPreference } from "./locales.ts";
import {
  hasShellLocalePreferenceOwner,
  observeShellLocalePreference,
  publishShellLocale,
} from "./shell-display-locale.ts";
import { localizeStatic, ui } from "./ui-text.ts";

declare global {
  interface Window {
    /** Read by scripts that cannot import modules, and by the frames inside the page. */
    marquilDisplayLocale?: {
      readonly locale: string;
      readonly revision: number;
      ui(source: string): string;
    };
  }
}

/** Brings the page's texts into the visitor's language and keeps them there. Runs once in a page. */
export function startTextRuntime(): void {
  if (window.marquilDisplayLocale) return;
  window.marquilDisplayLocale = Object.freeze({
    get locale() {
      return displayLanguage().locale;
    },
    get revision() {
      return displayLanguage().revision;
    },
    ui: (source: string) => ui(source),
  });
  onPageEvent("marquil:display-locale-changed", () => {
    // Markup may have come into the page since the last change.
    localizeStatic(document);
    void refreshDisplayLanguage();
  });
  if (!hasShellLocalePreferenceOwner()) observeShellLocalePreference(followPreference);
  localizeStatic(document);
  void refreshDisplayLanguage();
}

/** Another tab has changed the stored preference, or this page comes back after a while. */
function followPreference(): void {
  const stored = storedDisplayPreference();
  publishShellLocale(resolveDisplayPreference(stored, navigator), stored);
  void refreshDisplayLanguage();
}
