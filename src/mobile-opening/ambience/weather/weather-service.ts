import { deploymentOrigins } from "../../../distribution/deployment-origins.ts";
import { linkAbort } from "../../../lib/abort.ts";
import type { SafeStorage } from "../../../lib/storage.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { resolvedShellLocale } from "../../../localization/shell-display-locale.ts";

const STORAGE_KEY = "marquil-weather-v2";
const KEPT_PLACES = 24;
const DEADLINE_MS = 8000;
export const WEATHER_FRESH_MS = 20 * 60_000;

/** Rooms name their place and never give coordinates; nor is the device asked where it is. */
export interface WeatherPlace {
  city: string;
  /** Two letters, or a name in any language. */
  country: string;
}

export interface Weather {
  /** As the World Meteorological Organization numbers it. */
  code: number;
  /** Degrees Celsius. */
  temperature: number;
  /** Whether the sun is up there. */
  isDay: boolean;
}

/** Addresses of the forecast and of the search for a city's coordinates. */
export interface WeatherEndpoint {
  forecast: string;
  places: string;
}

interface Position {
  latitude: number;
  longitude: number;
}

type Kept = WeatherPlace & Position & { at: number; weather: Weather };

const { productWeb, nativeApp, weatherForecast, weatherPlaces } = deploymentOrigins;
const OWN_HOSTS = [productWeb, nativeApp].map((origin) => new URL(origin).hostname);

const endpointOf = (forecast: string, places: string): WeatherEndpoint => ({
  forecast: `${forecast}/v1/forecast`,
  places: `${places}/v1/search`,
});

/**
 * The public service on the product's own pages, none on others. An override names the server that
 * stands in for both of its hosts; only a page on this machine may do without https.
 */
export function weatherEndpointFor(
  hostname: string,
  override?: string,
): WeatherEndpoint | undefined {
  if (!override)
    return OWN_HOSTS.includes(hostname) ? endpointOf(weatherForecast, weatherPlaces) : undefined;
  if (!URL.canParse(override)) return undefined;
  const isLocal = /(^|\.)localhost$|^127\.0\.0\.1$/.test(hostname);
  const { protocol } = new URL(override);
  if (protocol !== "https:" && !(isLocal && protocol === "http:")) return undefined;
  const base = override.replace(/\/+$/, "");
  return endpointOf(base, base);
}

function readWeather(answer: unknown): Weather | undefined {
  const current = isRecord(answer) && answer.current;
  if (!isRecord(current)) return undefined;
  const { weather_code: code, temperature_2m: temperature, is_day } = current;
  if (!Number.isInteger(code) || !Number.isFinite(temperature)) return undefined;
  return { code: code as number, temperature: temperature as number, isDay: is_day !== 0 };
}

/** The best match comes first, but a city of that name may lie in another country. */
function readPosition(answer: unknown, country: string): Position | undefined {
  const results = isRecord(answer) && Array.isArray(answer.results) ? answer.results : [];
  const isThere = (result: unknown): result is Position =>
    isRecord(result) &&
    Number.isFinite(result.latitude) &&
    Number.isFinite(result.longitude) &&
    (!/^[a-z]{2}$/i.test(country) || result.country_code === country.toUpperCase());
  const found = results.find(isThere);
  return found && { latitude: found.latitude, longitude: found.longitude };
}

export function createWeatherService(options: {
  storage?: SafeStorage;
  endpoint?: WeatherEndpoint;
  fetcher?: typeof fetch;
}) {
  const { storage, endpoint, fetcher = fetch } = options;

  function kept(): Kept[] {
    try {
      const all: unknown = JSON.parse(storage?.get(STORAGE_KEY) ?? "[]");
      return Array.isArray(all) ? (all as Kept[]).filter(isRecord) : [];
    } catch {
      return [];
    }
  }

  async function ask(address: string, query: object, signal: AbortSignal): Promise<unknown> {
    const url = new URL(address);
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, String(value));
    const response = await fetcher(url.href, { signal, credentials: "omit" });
    return response.ok ? response.json() : undefined;
  }

  async function findPlace({ city, country }: WeatherPlace, signal: AbortSignal) {
    // Rooms name their city in the visitor's language.
    const language = resolvedShellLocale().slice(0, 2);
    const query = { name: city, count: 10, language, format: "json" };
    return readPosition(await ask(endpoint!.places, query, signal), country);
  }

  async function readNow(
    place: WeatherPlace,
    known: Position | undefined,
    signal: AbortSignal,
  ): Promise<Weather | undefined> {
    const position = known ?? (await findPlace(place, signal));
    if (!position) return undefined;
    const { latitude, longitude } = position;
    const query = { latitude, longitude, current: "temperature_2m,weather_code,is_day" };
    const weather = readWeather(await ask(endpoint!.forecast, query, signal));
    if (!weather) return undefined;
    const others = kept().filter((one) => !isSame(one, place));
    const all = [...others, { ...place, latitude, longitude, at: Date.now(), weather }];
    storage?.set(STORAGE_KEY, JSON.stringify(all.slice(-KEPT_PLACES)));
    return weather;
  }

  return {
    available: endpoint !== undefined,
    /** Undefined when there is no usable answer in time. */
    async read(place: WeatherPlace, signal?: AbortSignal): Promise<Weather | undefined> {
      if (!endpoint) return undefined;
      const known = kept().find((one) => isSame(one, place));
      if (known && Math.abs(Date.now() - known.at) < WEATHER_FRESH_MS) return known.weather;
      const work = linkAbort(signal, DEADLINE_MS);
      return readNow(place, known, work.signal)
        .catch(() => undefined)
        .finally(work.release);
    },
  };
}

const isSame = (one: WeatherPlace, other: WeatherPlace) =>
  one.city === other.city && one.country === other.country;

export type WeatherService = ReturnType<typeof createWeatherService>;
