import { countryKey } from "./work-place.ts";

export function regionName(code: string, locale: string): string {
  try {
    return new Intl.DisplayNames(locale, { type: "region", fallback: "none" }).of(code) ?? "";
  } catch {
    return "";
  }
}

/** Compares names, aliases and codes, the latter through their names in several languages. */
export function sameCountry(a: string, b: string, locale: string): boolean {
  if (countryKey(a) === countryKey(b)) return true;
  const named = (code: string, other: string) =>
    /^[a-z]{2}$/i.test(code) &&
    [locale, "zh-CN", "zh-TW", "en-US"].some((language) => {
      const name = regionName(code.toUpperCase(), language);
      return name !== "" && countryKey(name) === countryKey(other);
    });
  return named(a, b) || named(b, a);
}
