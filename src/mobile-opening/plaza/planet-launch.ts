// Not built yet: opening the planet at the start of a visit.
import type { HexPlaza } from "./hex-plaza.ts";

/**
 * Whether an ordinary start leads to the planet. While it does not, the first room is shown; that is
 * decided here and read in `home/room-list.ts` alone. Goes away together with this stand-in.
 */
export const startsOnPlanet = false;

export interface PlanetLaunchOptions {
  plaza: HexPlaza;
  events: EventTarget;
  canShow(): boolean;
  canPrepare(): boolean;
  /** The page was opened for one room, so that no planet comes first. */
  directEntry: boolean;
}

export function createPlanetLaunch(_options: PlanetLaunchOptions) {
  return {
    warm() {},
    /** Whether the planet was opened now. */
    flush: () => false,
    dispose() {},
  };
}

export type PlanetLaunch = ReturnType<typeof createPlanetLaunch>;
