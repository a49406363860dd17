import type { View } from "./lens.ts";
import type { Picture } from "./stage.ts";

/** Width of a hexagon that a room fills to its corners, in sides of the lens's square. */
export const FILLED = 0.5;

/** Behind a room by day, in the evening and at night. */
const BACKDROPS = ["#faf8f3", "#e9d9c8", "#16171b"];

export interface Cover {
  room: string;
  view: View;
  light: 0 | 1 | 2;
}

const seen = (room: string, light: Cover["light"], yaw: number, pitch = 0.62): Cover => ({
  room,
  light,
  view: { target: [0, 1.1, 0], yaw, pitch },
});

/** The rooms that the films pass, each from an angle and in a light of its own. */
export const passedRooms: Cover[] = [
  seen("living", 0, 0.72),
  seen("bedroom", 0, 0.78),
  seen("studio", 0, 0.75),
  seen("living", 1, 0.98, 0.56),
  seen("bedroom", 2, 0.66),
  seen("studio", 2, 0.86),
  seen("living", 0, 0.55, 0.7),
  seen("bedroom", 0, 1, 0.55),
  seen("studio", 1, 0.6),
  seen("living", 0, 1.05, 0.72),
  seen("bedroom", 1, 0.85, 0.7),
  seen("studio", 2, 0.62, 0.7),
];

/** The room in the middle of a square, as large as its hexagon on the planet. */
export function coverPicture(
  { room, view, light }: Cover,
  side: number,
  filled: number = FILLED,
): Picture {
  const pane = { room, view, light, x: side / 2, y: side / 2, size: side / filled };
  return { width: side, height: side, background: BACKDROPS[light]!, panes: [pane] };
}
