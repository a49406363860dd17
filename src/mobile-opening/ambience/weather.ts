// Not built yet: the weather of the room's city on the time board.

import type { SafeStorage } from "../../lib/storage.ts";
import type { RoomEntry } from "../feed/plaza-rooms.ts";

type RoomLocation = NonNullable<RoomEntry["community"]>["location"];

export function weatherEndpointFor(_hostname: string, override?: string): string | undefined {
  return override;
}

export function createWeatherService(_options: {
  storage: SafeStorage | undefined;
  endpoint: string | undefined;
}) {
  return {};
}

export type WeatherService = ReturnType<typeof createWeatherService>;

export function createWeatherPanel(
  _board: HTMLElement,
  _options: { onChange(): void; service: WeatherService },
) {
  return {
    show: async (_location: RoomLocation | undefined) => {},
    setMinutes(_minutes: number) {},
    /** `code` is the weather code of the World Meteorological Organization. */
    state: () => ({ code: undefined as number | undefined }),
    close() {},
    dispose() {},
  };
}

export type WeatherPanel = ReturnType<typeof createWeatherPanel>;
