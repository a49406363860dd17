// Not built yet: the planet of rooms.
import type { StyleSphere, StyleSphereOptions } from "./sphere-types.ts";

export type * from "./sphere-types.ts";

export function createStyleSphere(_options: StyleSphereOptions): StyleSphere {
  throw new Error("The planet is not built yet");
}
