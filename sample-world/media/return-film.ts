import { sphereFraming } from "../../src/mobile-opening/plaza/sphere/sphere-framing.ts";
import type { Landing } from "./landing.ts";
import { ISLAND, type PlanetPicture, widthAt } from "./planet-view.ts";
import { skyColor } from "./sky.ts";

/**
 * The way back: the landing photograph's room moves away until it is one of many tiles on a planet,
 * which is the page's own as it first stands there. The page lays this square over itself whole, so
 * that the planet rests in its middle.
 */
export const RETURN_SECONDS = 1.4;

/** Height of the first room's hexagon, in sides of the lens's square: its farthest corners fit in. */
export const HOME_FILLED = 0.64;

/** How a phone shows the landing photograph: its scale and place in a square as high as the screen. */
const PHONE = { scale: 0.52, left: 227 - 135.2, top: -169.2, side: 844 };
/** By so much the first room grows to fill its hexagon, as all others do: its photograph has a white rim. */
const FULL = 0.55;
/** At the end the planet is as large, and stands as high, as the page's full one on that phone. */
const REST = sphereFraming(390, PHONE.side, 1);
/** In radii above the planet's ground. */
const FAR = Math.hypot(1, (widthAt(1) * PHONE.side) / REST.radius) - 1;
/** The night that the plaza's styles paint. */
const SPACE = [6, 8, 13];

export function returnPicture(seconds: number, landing: Landing, side: number): PlanetPicture {
  const share = Math.min(1, seconds / RETURN_SECONDS);
  // Sets off softly, while it fades in over the photograph, and takes its time to arrive.
  const way = 1 - (1 - share ** 1.6) ** 2.8;
  const island = (landing.size * HOME_FILLED * (Math.sqrt(3) / 2) * PHONE.scale) / PHONE.side;
  const near = widthAt(ISLAND) / island;
  const nearness = Math.max(0, 1 - 1.3 * way);
  const { scale, left, top } = PHONE;
  return {
    side,
    height: near * (FAR / near) ** way,
    x: ((landing.x * scale + left) / PHONE.side - 0.5) * nearness,
    y: ((landing.y * scale + top) / PHONE.side - 0.5) * nearness - (REST.lift / PHONE.side) * way,
    background: seconds < 0.5 ? skyColor(1 - seconds / 0.5) : SPACE,
    others: Math.min(1, seconds / 0.45),
    closer: 1 + FULL * Math.min(1, 4 * way),
  };
}
