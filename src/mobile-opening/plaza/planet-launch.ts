// Not built yet: opening the planet at the start of a visit. Until it does, the first room is seen.
import type { HexPlaza } from "./hex-plaza.ts";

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
