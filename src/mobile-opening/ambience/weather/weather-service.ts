import { linkAbort } from "../../../lib/abort.ts";
import type { SafeStorage } from "../../../lib/storage.ts";
import { isRecord } from "../../../lib/strict-records.ts";

const STORAGE_KEY = "marquil-weather-v1";
const KEPT_PLACES = 24;
const DEADLINE_MS = 8000;
export const WEATHER_FRESH_MS = 20 * 60_000;

/** Rooms name their place and never give coordinates; nor is the device asked where it is. */
export interface WeatherPlace {
  city: string;
  country: string;
}

export interface Weather {
  /** As the World Meteorological Organization numbers it. */
  code: number;
  /** Degrees Celsius. */
  temperature: number;
}

type Kept = Weather & { url: string; at: number };

/** The deployment's weather service, if it names one. Only a page on this machine may go without https. */
export function weatherEndpointFor(hostname: string, override?: string): string | undefined {
  if (!override || !URL.canParse(override)) return undefined;
  const local = /(^|\.)localhost$|^127\.0\.0\.1$/.test(hostname);
  const { protocol } = new URL(override);
  return protocol === "https:" || (local && protocol === "http:") ? override : undefined;
}

const isWeather = (value: unknown): value is Weather =>
  isRecord(value) && Number.isInteger(value.code) && Number.isFinite(value.temperature);

export function createWeatherService(options: {
  storage?: SafeStorage;
  endpoint?: string;
  fetcher?: typeof fetch;
}) {
  const { storage, endpoint, fetcher = fetch } = options;

  function fresh(): Kept[] {
    try {
      const kept: Kept[] = JSON.parse(storage?.get(STORAGE_KEY) ?? "[]");
      return kept.filter(
        (one) => isWeather(one) && Math.abs(Date.now() - one.at) < WEATHER_FRESH_MS,
      );
    } catch {
      return [];
    }
  }

  async function ask(url: string, signal: AbortSignal): Promise<Weather | undefined> {
    const response = await fetcher(url, { signal, credentials: "omit" });
    const answer: unknown = response.ok ? await response.json() : undefined;
    if (!isWeather(answer)) return undefined;
    const { code, temperature } = answer;
    const kept = [...fresh(), { url, at: Date.now(), code, temperature }];
    storage?.set(STORAGE_KEY, JSON.stringify(kept.slice(-KEPT_PLACES)));
    return { code, temperature };
  }

  return {
    available: endpoint !== undefined,
    /** Undefined when there is no usable answer in time. */
    async read(
      { city, country }: WeatherPlace,
      signal?: AbortSignal,
    ): Promise<Weather | undefined> {
      if (!endpoint) return undefined;
      const url = new URL(endpoint);
      url.searchParams.set("city", city);
      url.searchParams.set("country", country);
      const kept = fresh().find((one) => one.url === url.href);
      if (kept) return { code: kept.code, temperature: kept.temperature };
      const work = linkAbort(signal, DEADLINE_MS);
      return ask(url.href, work.signal)
        .catch(() => undefined)
        .finally(work.release);
    },
  };
}

export type WeatherService = ReturnType<typeof createWeatherService>;
