import { FIELD_OF_VIEW } from "../../src/mobile-opening/plaza/sphere/sphere-framing.ts";

export interface PlanetPicture {
  /** Side of the square picture in pixels. */
  side: number;
  /** From the planet's ground to the camera, in its radii. */
  height: number;
  /** Where the planet's middle lies, in sides of the picture from its own middle. */
  x: number;
  y: number;
  /** sRGB, 0 to 255. */
  background: number[];
  /** How much of the other rooms and of the stars is there, 0 to 1. */
  others: number;
  /** How much larger than in the landing photograph the first room is in its hexagon. */
  closer: number;
}

/** Width of the first room's island, in radii. */
export const ISLAND = 0.19;

/** Width in sides of the picture, seen from one radius above the ground. */
export const widthAt = (width: number) => width / 2 / Math.tan((FIELD_OF_VIEW / 360) * Math.PI);
