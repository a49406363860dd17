import { clamp } from "./numbers.ts";

/**
 * The lights that a room is baked in, in the order of the day. The slider, its buttons in
 * `home/home.html`, the atlas blend, the clock and the characters all place a light by its position in
 * this list: 0 day, 1 evening, 2 night, and all between.
 */
export const LIGHTS = ["day", "evening", "night"] as const;

export type Light = (typeof LIGHTS)[number];

type ForEach<List extends readonly unknown[], Value> = { readonly [At in keyof List]: Value };

/**
 * A value for each light, in their order. Tables of this type are how the compiler tells whoever adds
 * a light what else it needs.
 */
export type PerLight<Value> = ForEach<typeof LIGHTS, Value>;

export const LAST_LIGHT = LIGHTS.length - 1;

export const clampLight = (position: number) => clamp(position, 0, LAST_LIGHT);

export const nearestLight = (position: number): Light => LIGHTS[Math.round(clampLight(position))]!;

/** The values of the lights before and after a position, and how far it is on the way, 0 to 1. */
export function blendAt<Value>(values: PerLight<Value>, position: number) {
  const place = clampLight(position);
  const before = Math.min(LAST_LIGHT - 1, Math.floor(place));
  return { from: values[before]!, to: values[before + 1]!, mix: place - before };
}
