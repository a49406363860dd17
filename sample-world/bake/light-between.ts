import { CHANNELS, type LightBuffers } from "./light-buffers.ts";
import type { LightMap } from "./light-scene.ts";

/** Other surfaces must be this many steps away for the light between two lumels to change evenly. */
const OPEN = 2.5;
/** Least cosine between surface directions that receive alike. */
const ALIKE = 0.9 * 127 * 127;

/** Whether a column or a row is one of every `step`; the last one always is. */
export function isOnGrid(at: number, count: number, step: number): boolean {
  return at % step === 0 || at === count - 1;
}

/**
 * Makes sure of the gathered light and the reach of a lumel, out of the known ones around it, which
 * lie on a grid of every `step`. False where the surface turns or others are near: there the light
 * has a shape of its own.
 */
export function readBetween(
  { reach, normals, spare }: LightBuffers,
  { patch, columns, rows, first }: LightMap,
  column: number,
  row: number,
  step: number,
): boolean {
  if (isOnGrid(column, columns, step) && isOnGrid(row, rows, step)) return true;
  const left = column - (column % step);
  const top = row - (row % step);
  const right = Math.min(columns - 1, left + step);
  const bottom = Math.min(rows - 1, top + step);
  const x = right > left ? (column - left) / (right - left) : 0;
  const y = bottom > top ? (row - top) / (bottom - top) : 0;
  const lumel = first + row * columns + column;
  const open = OPEN * step * Math.max(patch.width / columns, patch.height / rows);
  const cornerAt = (corner: number) =>
    first + (corner & 2 ? bottom : top) * columns + (corner & 1 ? right : left);

  for (let corner = 0; corner < 4; corner++) {
    const at = cornerAt(corner);
    let alike = 0;
    for (let axis = 0; axis < 3; axis++)
      alike += normals[at * 3 + axis]! * normals[lumel * 3 + axis]!;
    if (reach[at]! < open || alike < ALIKE) return false;
  }
  reach[lumel] = 0;
  spare.fill(0, lumel * CHANNELS, (lumel + 1) * CHANNELS);
  for (let corner = 0; corner < 4; corner++) {
    const at = cornerAt(corner);
    const weight = (corner & 1 ? x : 1 - x) * (corner & 2 ? y : 1 - y);
    reach[lumel]! += reach[at]! * weight;
    for (let c = 0; c < CHANNELS; c++) {
      spare[lumel * CHANNELS + c]! += spare[at * CHANNELS + c]! * weight;
    }
  }
  return true;
}
