/** Answers as the public weather service does, for cities that exist or don't. */
import { seedOf } from "../random.ts";

/** Codes of the usual WMO table, with degrees Celsius: clear, cloudy, drizzle, rain, fog, snow. */
const WEATHERS = [
  [0, 24],
  [2, 21],
  [53, 17],
  [63, 15],
  [45, 12],
  [0, 19],
  [73, -2],
];

/** Every city lies somewhere of its own, and its latitude says which weather it has and keeps. */
export function searchPlaces(request: Request): Response {
  const name = new URL(request.url).searchParams.get("name") ?? "";
  const generationtime_ms = 0.5;
  if (name.length < 2) return Response.json({ generationtime_ms });
  const [latitude, longitude] = [seedOf(name) % WEATHERS.length, 120.2];
  const place = { id: seedOf(name), name, latitude, longitude, country_code: "CN" };
  return Response.json({ results: [place], generationtime_ms });
}

export function forecast(request: Request): Response {
  const { searchParams } = new URL(request.url);
  const [latitude, longitude] = ["latitude", "longitude"].map((name) => searchParams.get(name));
  const weather = latitude && longitude && WEATHERS[Number(latitude)];
  if (!weather) return Response.json({ error: true, reason: "No such place" }, { status: 400 });
  const [weather_code, temperature_2m] = weather;
  const asked = searchParams.get("current")?.split(",") ?? [];
  const now = { temperature_2m, weather_code, is_day: 1 };
  return Response.json({
    latitude: Number(latitude),
    longitude: Number(longitude),
    current: {
      time: new Date(Date.now()).toISOString().slice(0, 16),
      interval: 900,
      ...Object.fromEntries(Object.entries(now).filter(([name]) => asked.includes(name))),
    },
  });
}
