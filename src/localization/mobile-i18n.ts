/**
 * The page's text runtime, loaded before every other module. It must not wait at its top level: a
 * stalled dictionary would hold back the whole page.
 */
import { onPageEvent } from "../lib/page-events.ts";
import { deviceStorage } from "../lib/storage.ts";
import {
  hasShellLocalePreferenceOwner,
  observeShellLocalePreference,
  publishShellLocale,
  resolveShellPreference,
  SHELL_LOCALE_KEY,
} from "../shell-display-locale.ts";
import { displayLanguage, refreshDisplayLanguage } from "./display-language.ts";
import { resolveDisplayPreference } from "./locales.ts";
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

window.marquilDisplayLocale = Object.freeze({
  get locale() {
    return displayLanguage().locale;
  },
  get revision() {
    return displayLanguage().revision;
  },
  ui: (source: string) => ui(source),
});

onPageEvent("marquil:display-locale-changed", () => void refreshDisplayLanguage());

if (!hasShellLocalePreferenceOwner()) {
  observeShellLocalePreference(() => {
    const stored = resolveShellPreference(deviceStorage.get(SHELL_LOCALE_KEY));
    publishShellLocale(resolveDisplayPreference(stored, navigator), stored ?? "system");
    void refreshDisplayLanguage();
  });
}

localizeStatic(document);
void refreshDisplayLanguage();
