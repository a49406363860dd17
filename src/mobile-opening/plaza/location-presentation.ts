import { countryKey, workPlaceFields } from "../feed/work-place.ts";

/** A room's public place as the backend or the account shell gives it; every member may be missing. */
export type LocationRecord = Record<string, unknown>;

const trimmed = (value: unknown) => (typeof value === "string" ? value.trim() : "");

/** Only places with a real position behind them may show how far away they are. */
export function canMeasureDistance(location: LocationRecord | null | undefined): boolean {
  return location?.source === "live_user" || location?.source === "assigned_seed";
}

const NEARBY = /^附近 (1|3|10|25|50) km (内|外)$/;
const MAX_DISTANCE_M = 20_050_000;

function publicDistance(location: LocationRecord, locale: string): string {
  if (!canMeasureDistance(location)) return "";
  const number = (value: number, maximumFractionDigits: number) =>
    new Intl.NumberFormat(locale, { maximumFractionDigits }).format(value);
  const metres = location.distance_m;
  if (Number.isSafeInteger(metres) && Number(metres) >= 0 && Number(metres) <= MAX_DISTANCE_M)
    return Number(metres) < 1000
      ? `${number(Number(metres), 0)} m`
      : `${number(Number(metres) / 1000, 2)} km`;
  const [, reach, side] = NEARBY.exec(trimmed(location.distance_bucket)) ?? [];
  if (side === "内") return `≤ ${number(Number(reach), 0)} km`;
  return reach === "50" ? `> ${number(50, 0)} km` : "";
}

function regionName(code: string, locale: string): string {
  try {
    return new Intl.DisplayNames(locale, { type: "region", fallback: "none" }).of(code) ?? "";
  } catch {
    return "";
  }
}

/** Compares names, aliases and codes, the latter through their names in several languages. */
function sameCountry(a: string, b: string, locale: string): boolean {
  if (countryKey(a) === countryKey(b)) return true;
  const named = (code: string, other: string) =>
    /^[a-z]{2}$/i.test(code) &&
    [locale, "zh-CN", "zh-TW", "en-US"].some((language) => {
      const name = regionName(code.toUpperCase(), language);
      return name !== "" && countryKey(name) === countryKey(other);
    });
  return named(a, b) || named(b, a);
}

/**
 * The place line of a room: city and district, after the country when the viewer lives elsewhere.
 * Both texts are empty unless city and district are known.
 */
export function publicWorkLocation(
  location: LocationRecord | null | undefined,
  locale = "en-US",
  viewerCountry: unknown = location?.viewer_country,
): { label: string; distance: string } {
  const place = workPlaceFields(location);
  if (!location || !place?.label) return { label: "", distance: "" };
  const distance = publicDistance(location, locale);
  const country = place.country_code ?? place.country;
  const viewer = trimmed(viewerCountry);
  if (!country || (viewer && sameCountry(country, viewer, locale)))
    return { label: place.label, distance };
  const name = place.country ?? country;
  const shown = /^[A-Z]{2}$/.test(name) ? regionName(name, locale) || name : name;
  return { label: `${shown} · ${place.label}`, distance };
}
