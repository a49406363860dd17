import { clamp } from "./numbers.ts";

/**
 * The lights that a room is baked in, in the order of the day. The slider, the atlas blend, the
 * clock and the characters all place a light by its position in this list: 0 day, 1 evening, 2
 * night, and all between.
 */
export const LIGHTS = ["day", "evening", "night"] as const;

export type Light = (typeof LIGHTS)[number];

export const LAST_LIGHT = LIGHTS.length - 1;

export const clampLight = (position: number) => clamp(position, 0, LAST_LIGHT);

export const nearestLight = (position: number): Light => LIGHTS[Math.round(clampLight(position))]!;
