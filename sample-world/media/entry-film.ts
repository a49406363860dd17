import type { Landing } from "./landing.ts";
import type { View } from "./lens.ts";
import { cssColor, skyColor } from "./sky.ts";
import type { Pane, Picture } from "./stage.ts";

/**
 * The launch film: rooms lie side by side at night, their lamps lit. The view sinks into one of them
 * while morning comes, and rests exactly where the page then shows the landing photograph.
 */
export const ENTRY_SECONDS = 4.5;

/**
 * The film's square in pixels of the landing photograph, beside which the page lays it. So large it
 * covers phones and wide screens.
 */
export const FILM_SQUARE = { left: 250, top: 277, side: 1970 };

/** Width of a room's tile in sides of the lens's square, and the gap between tiles in their widths. */
const TILE = 0.62;
const GAP = 0.03;
/** Where the film starts: the middle and the size of its room, as the landing has them at the end. */
const START = { x: 635, y: 1010, size: 780 };

export interface FilmCast {
  home: { room: string; landing: Landing };
  /** Twelve, in which every third one shows the same room. */
  neighbours: { room: string; view: View }[];
}

/** Remainder by three of those neighbours that show the home's own room. */
const HOME_KIND = 1;

/** Starts and ends without a jerk. */
function ease(share: number): number {
  const t = Math.min(1, Math.max(0, share));
  return t * t * t * (t * (6 * t - 15) + 10);
}

/** Which of twelve rooms lies here; those with the same remainder by three never touch. */
function tileKind(column: number, row: number): number {
  const diagonal = column - (row - (row & 1)) / 2;
  const kind = (((diagonal - row + HOME_KIND) % 3) + 3) % 3;
  return kind + 3 * ((((column * 5 + row * 7) % 4) + 4) % 4);
}

/** The film's picture at this time, `side` pixels wide and high. */
export function entryPicture(
  seconds: number,
  { home, neighbours }: FilmCast,
  side: number,
): Picture {
  const { landing } = home;
  const scale = side / FILM_SQUARE.side;
  const size = START.size * (landing.size / START.size) ** ease((seconds + 0.1) / 4.3);
  // Tied to the size, so that the way to the room is one straight move.
  const way = (size - START.size) / (landing.size - START.size);
  const middle = {
    x: START.x + (landing.x - START.x) * way,
    y: START.y + (landing.y - START.y) * way,
  };
  const turn = 0.3 * (1 - ease(seconds / 4.2));
  const day = ease((seconds - 1.3) / 2.4);
  const ground = skyColor(day);
  // The tiles stand out a little, until all is paper.
  const tile = skyColor(day + 0.06 * (1 - day));
  const width = size * TILE * scale;

  const pane = (room: string, view: View, column: number, row: number, delay = 0): Pane => {
    const step = width * (1 + GAP);
    const x = (middle.x - FILM_SQUARE.left) * scale + (column + (row & 1) / 2) * step;
    const y = (middle.y - FILM_SQUARE.top) * scale + row * step * (Math.sqrt(3) / 2);
    return {
      room,
      view: { ...view, yaw: view.yaw + turn },
      light: 2 - 2 * ease((seconds - 0.8 - delay) / 2.9),
      x,
      y,
      size: size * scale,
      window: { x, y, width, fill: cssColor(tile) },
    };
  };
  const panes: Pane[] = [];
  const farewell = 1 - ease((seconds - 2.4) / 1.1);
  for (let row = -4; row <= 6; row++) {
    for (let column = -5; column <= 8; column++) {
      const { room, view } = neighbours[tileKind(column, row)]!;
      const made = pane(room, view, column, row, ((row * 7 + column * 11 + 80) % 5) * 0.1);
      const isHome = row === 0 && column === 0;
      const isSeen = [made.x, made.y].every((at) => at > -width && at < side + width);
      if (!isHome && isSeen && farewell > 0) panes.push({ ...made, opacity: farewell });
    }
  }
  panes.push(pane(home.room, landing.view, 0, 0));
  return { width: side, height: side, background: cssColor(ground), panes };
}
