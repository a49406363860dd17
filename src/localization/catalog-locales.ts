import { canonicalLocale, DISPLAY_LOCALES, type DisplayLocale } from "./locales.ts";

const NATIVE_NAMES: Record<DisplayLocale, string> = {
  "zh-CN": "简体中文",
  "en-US": "English",
  "es-ES": "Español",
  "id-ID": "Bahasa Indonesia",
  "pt-BR": "Português (Brasil)",
  "ko-KR": "한국어",
  "ja-JP": "日本語",
  "de-DE": "Deutsch",
  "fr-FR": "Français",
  "it-IT": "Italiano",
  "th-TH": "ไทย",
  "vi-VN": "Tiếng Việt",
};

export const CATALOG_LOCALES = DISPLAY_LOCALES.map((row) => ({
  id: row.id,
  nativeName: NATIVE_NAMES[row.id],
  language: row.language,
  aliases: row.aliases,
}));

/** The catalogue locales that the phone app offers. */
export const MOBILE_LOCALES = CATALOG_LOCALES;

export function isMobileLocale(value: unknown): value is DisplayLocale {
  return MOBILE_LOCALES.some(({ id }) => id === value);
}

/** The registry and the catalogues hold the same locales, so one rule serves both. */
export const canonicalContentLocale = canonicalLocale;

export function canonicalMobileLocale(value: unknown): DisplayLocale | null {
  const locale = canonicalContentLocale(value);
  return isMobileLocale(locale) ? locale : null;
}

/** The language code that agent services expect. */
export const agentLanguageByLocale: Readonly<Record<DisplayLocale, string>> = Object.freeze({
  "zh-CN": "zh",
  "en-US": "en",
  "es-ES": "es-mx",
  "id-ID": "id",
  "pt-BR": "pt",
  "ko-KR": "ko",
  "ja-JP": "ja",
  "de-DE": "de",
  "fr-FR": "fr",
  "it-IT": "it",
  "th-TH": "th",
  "vi-VN": "vi",
});

/** The language code that binary HTTP services expect; they know two languages only. */
export const binaryHttpLanguageByLocale: Readonly<Partial<Record<DisplayLocale, string>>> =
  Object.freeze({ "zh-CN": "zh-CN", "en-US": "en" });
