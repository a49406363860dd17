import { trimmed } from "../../lib/strict-records.ts";

/** The structured place of a room, each text null when empty. */
export type WorkPlaceFields = {
  city: string | null;
  district: string | null;
  community: string | null;
  country: string | null;
  country_code: string | null;
  /** "city · district" when both are known, else empty. */
  label: string;
};

const COUNTRY_ALIASES: Record<string, readonly string[]> = {
  CN: ["cn", "chn", "china", "中国", "中國", "中华人民共和国", "中華人民共和國", "中国大陆"],
  US: ["us", "usa", "united states", "united states of america", "美国", "美國"],
  GB: ["gb", "gbr", "uk", "united kingdom", "英国", "英國"],
  JP: ["jp", "jpn", "japan", "日本"],
};

/** The code of a country known by several names, else nothing. */
function countryAliasCode(value: unknown): string | undefined {
  const name = trimmed(value).toLowerCase();
  return Object.keys(COUNTRY_ALIASES).find((code) => COUNTRY_ALIASES[code]!.includes(name));
}

/** Equal for all names of one country. */
export function countryKey(value: unknown): string {
  return countryAliasCode(value) ?? trimmed(value).toLowerCase();
}

/**
 * Takes a trailing country off a city text such as "杭州，中国". `country` is the one already known;
 * it wins over the one in the text.
 */
export function splitCityCountry(text: string, country: string): { city: string; country: string } {
  const parts = text
    .split(/[,，]/)
    .map((part) => part.trim())
    .filter(Boolean);
  const last = parts.at(-1);
  const namesCountry =
    countryAliasCode(last) !== undefined ||
    (country !== "" && countryKey(last) === countryKey(country));
  if (parts.length < 2 || !namesCountry) return { city: text, country };
  return { city: parts.slice(0, -1).join("，"), country: country || last! };
}

export function workPlaceFields(
  location: Record<string, unknown> | null | undefined,
): WorkPlaceFields | null {
  if (!location) return null;
  const { city, country } = splitCityCountry(trimmed(location.city), trimmed(location.country));
  const district = trimmed(location.district);
  const code = trimmed(location.country_code).toUpperCase();
  return {
    city: city || null,
    district: district || null,
    community: trimmed(location.community) || null,
    country: country || null,
    country_code: /^[A-Z]{2}$/.test(code) ? code : null,
    label: city && district ? `${city} · ${district}` : "",
  };
}
