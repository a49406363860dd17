import { createPatch, type Patch, place } from "../mesh/patch.ts";
import { box } from "../mesh/solids.ts";
import { tube } from "../mesh/turned.ts";
import type { Paint } from "../paint/paint.ts";
import { type Opening, WALL_THICKNESS } from "../rooms/shell.ts";

/** Frame, bars and the pane with its view. Built like a wall: the room is on the +z side. */
export function windowFrame(
  opening: Opening,
  paint: Paint,
  view: Paint,
  bars: { columns: number; rows: number },
): Patch[] {
  // The frame sits a little inside the wall, so that no two faces lie on each other.
  const inset = 0.004;
  const at = opening.at;
  const sill = opening.sill - inset;
  const width = opening.width + 2 * inset;
  const height = opening.height + 2 * inset;
  const rail = 0.05;
  const depth = 0.05;
  const z = -WALL_THICKNESS + depth / 2 + 0.012;
  const piece = (w: number, h: number, x: number, y: number, thin = 1) =>
    place(box({ size: [w, h, depth * thin], round: 0.005, paint, detail: 0.8 }), {
      x: at + x,
      y,
      z,
    });
  const parts = [
    ...piece(width, rail, 0, sill),
    ...piece(width, rail, 0, sill + height - rail),
    ...piece(rail, height - 2 * rail, -(width - rail) / 2, sill + rail),
    ...piece(rail, height - 2 * rail, (width - rail) / 2, sill + rail),
  ];
  for (let i = 1; i < bars.columns; i++) {
    parts.push(
      ...piece(0.038, height - 2 * rail, width * (i / bars.columns - 0.5), sill + rail, 0.8),
    );
  }
  for (let i = 1; i < bars.rows; i++) {
    parts.push(...piece(width - 2 * rail, 0.026, 0, sill + height * (i / bars.rows) - 0.013, 0.7));
  }
  const glass = box({ size: [width - rail, height - rail, 0.006], paint: view, detail: 0.05 });
  glass[0] = { ...glass[0]!, detail: 0.8 };
  return [...parts, ...place(glass, { x: at, y: sill + rail / 2, z: -WALL_THICKNESS + 0.02 })];
}

/** A board under the window that stands out into the room. */
export function sillBoard({ at, width, sill }: Opening, paint: Paint): Patch[] {
  const depth = WALL_THICKNESS - 0.055;
  return place(box({ size: [width + 0.1, 0.028, depth + 0.05], round: 0.008, paint }), {
    x: at,
    y: sill - 0.004,
    z: 0.05 - (depth + 0.05) / 2,
  });
}

export interface CurtainsPlan {
  /** Height of the rod and middle and length of it, along the wall. */
  top: number;
  at: number;
  length: number;
  rod: Paint;
  cloth: Paint;
  /** Drawn panels: their middle and width, how many folds, and what makes them differ. */
  panels: { at: number; width: number; folds: number; seed: number }[];
}

/** Curtains down to the floor. Built like a wall: the room is on the +z side. */
export function curtains({ top, at, length, rod, cloth, panels }: CurtainsPlan): Patch[] {
  return [
    ...curtainRod(at, length, top, rod),
    ...panels.map((panel) => hangingCloth(panel, top, cloth)),
  ];
}

/** Regular pleats above that loosen on their way down. */
function hangingCloth(
  { at, width, folds, seed }: CurtainsPlan["panels"][number],
  top: number,
  paint: Paint,
): Patch {
  const bottom = 0.02;
  return createPatch({
    paint,
    seed,
    sheet: 0.004,
    us: folds * 8,
    vs: 7,
    at(u, v) {
      const down = 1 - v;
      const wave = u * folds * Math.PI * 2;
      const loose = Math.sin(wave * 0.5 + seed * 2 + down * 1.3) * 0.3 * down;
      const depth = 0.034 + 0.016 * down;
      return [
        at + (u - 0.5) * width * (1 + 0.06 * down) + Math.sin(wave * 2) * 0.006,
        bottom + v * (top - bottom),
        0.1 + (Math.sin(wave + loose * 2) + loose) * depth,
      ];
    },
  });
}

/** A rod with round ends above the window. */
function curtainRod(at: number, width: number, y: number, paint: Paint): Patch[] {
  const rod = tube({
    paint,
    radius: 0.012,
    path: [
      [at - width / 2, y, 0.1],
      [at + width / 2, y, 0.1],
    ],
  });
  const holders = [-1, 1].flatMap((side) =>
    tube({
      paint,
      radius: 0.007,
      segments: 6,
      path: [
        [at + side * (width / 2 - 0.06), y, 0],
        [at + side * (width / 2 - 0.06), y, 0.1],
      ],
    }),
  );
  return [...rod, ...holders];
}
