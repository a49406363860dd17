import { type Point, project, type View } from "./lens.ts";
import { cssColor, skyColor } from "./sky.ts";
import type { Picture } from "./stage.ts";

/** Extent of a room in metres. */
export interface Bounds {
  min: Point;
  max: Point;
}

/**
 * The landing photograph's own measures, in its pixels. The page cuts the picture off along the
 * lower edge of the floor, a line that falls by `slope` for each pixel to the right.
 */
const PHOTOGRAPH = { width: 1024, height: 1536 };
const EDGE = { start: 1408, slope: -0.546 };

/** Where the lens's square lies in the photograph. */
export interface Landing {
  view: View;
  x: number;
  y: number;
  size: number;
}

/**
 * Turns and places the camera so that the floor's edge on the right falls on the photograph's line,
 * with the corner in front at column `cornerX`. `size` is the side of the lens's square.
 */
export function solveLanding(
  { min, max }: Bounds,
  { yaw, cornerX, size }: { yaw: number; cornerX: number; size: number },
): Landing {
  const target: Point = [0, 0.8, 0];
  const front: Point = [max[0], min[1], max[2]];
  const right: Point = [max[0], min[1], min[2]];
  const slopeAt = (pitch: number) => {
    const [ax, ay] = project(front, { target, yaw, pitch });
    const [bx, by] = project(right, { target, yaw, pitch });
    return (by - ay) / (bx - ax);
  };
  let [low, high] = [0.1, 1.4];
  for (let step = 0; step < 50; step++) {
    const middle = (low + high) / 2;
    if (slopeAt(middle) > EDGE.slope) low = middle;
    else high = middle;
  }
  const view = { target, yaw, pitch: low };
  const [x, y] = project(front, view);
  return {
    view,
    size,
    x: cornerX - x * size,
    y: EDGE.start + EDGE.slope * cornerX - y * size,
  };
}

/** The landing photograph itself, in the light of day (0) or night (2). */
export function landingPicture(room: string, landing: Landing, light: 0 | 2): Picture {
  const background = cssColor(skyColor(light === 0 ? 1 : 0));
  return { ...PHOTOGRAPH, background, panes: [{ room, light, ...landing }] };
}
