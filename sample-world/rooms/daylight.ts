import type { Vec3 } from "../mesh/patch.ts";
import type { Room } from "./room.ts";

/** The light of a room with one large window, through which the sun travels along `noon` and `dusk`. */
export function oneWindowLights(noon: Vec3, dusk: Vec3): Room["lights"] {
  const balance: Vec3 = [1, 1, 1];
  return [
    {
      sun: noon,
      sunColor: [4.2, 3.7, 3],
      sky: [5, 5.4, 6],
      ground: [3.6, 3.7, 3.7],
      fill: [1.2, 1.2, 1.2],
      exposure: 0.92,
      balance,
    },
    {
      sun: dusk,
      sunColor: [6, 2.9, 1.5],
      sky: [2.4, 1.7, 2],
      ground: [1.3, 0.9, 0.9],
      fill: [0.3, 0.23, 0.21],
      exposure: 1,
      balance,
    },
    {
      sun: noon,
      sunColor: [0, 0, 0],
      sky: [0.14, 0.22, 0.46],
      ground: [0.05, 0.07, 0.14],
      fill: [0.12, 0.105, 0.105],
      exposure: 1.18,
      balance,
    },
  ];
}

export const CLEAR_SKIES = [
  ["#fbf3e6", "#b1d2e8"],
  ["#ffc694", "#b388aa"],
  ["#26365e", "#0b1330"],
] as const;
