import type { Box3 } from "three";
import { clamp } from "../../../lib/numbers.ts";
import { ANY_UPWARD } from "../../body/surfaces/lying-strip.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";

/** How high a piece of furniture reaches over each spot of the floor. Metres. */
export interface PieceRelief {
  /** Negative infinity beside the piece, and wherever it is lower than the search began. */
  heightAt(x: number, z: number): number;
}

/** The thinnest rail of a chair is no thinner, and a sofa needs no finer look. */
const [FINEST, COARSEST] = [0.02, 0.05];
const CELLS_ALONG = 35;

/** Closes slits that are at most two cells wide, such as those between slats: nobody falls through. */
function closeSlits(heights: Float32Array, columns: number, rows: number): Float32Array {
  const spread = (source: Float32Array, choose: (...values: number[]) => number, edge: number) => {
    const at = (column: number, row: number) =>
      column < 0 || row < 0 || column >= columns || row >= rows
        ? edge
        : source[column * rows + row];
    return source.map((own, cell) => {
      const [column, row] = [Math.floor(cell / rows), cell % rows];
      const beside = choose(at(column - 1, row), at(column + 1, row));
      return choose(own, beside, at(column, row - 1), at(column, row + 1));
    });
  };
  const swollen = spread(heights, Math.max, Number.NEGATIVE_INFINITY);
  return spread(swollen, Math.min, Number.POSITIVE_INFINITY);
}

/** Sounds a piece from above between two heights, a row at a step. */
export function* soundRelief(
  key: string,
  { min, max }: Box3,
  geometry: GeometryQueries,
  [top, bottom]: readonly [number, number],
): Generator<void, PieceRelief> {
  const size = Math.max(max.x - min.x, max.z - min.z);
  const cell = clamp(size / CELLS_ALONG, FINEST, COARSEST);
  const columns = Math.max(1, Math.ceil((max.x - min.x) / cell));
  const rows = Math.max(1, Math.ceil((max.z - min.z) / cell));
  // The same margin on both sides, so that a chair's middle has cells of its own.
  const left = (min.x + max.x - columns * cell) / 2;
  const front = (min.z + max.z - rows * cell) / 2;
  const filter = { objectId: key, minNormalY: ANY_UPWARD, maxHits: 1 };
  const heights = new Float32Array(columns * rows);
  for (let column = 0; column < columns; column += 1) {
    for (let row = 0; row < rows; row += 1) {
      const [x, z] = [left + (column + 0.5) * cell, front + (row + 0.5) * cell];
      const [hit] = geometry.surfaceDown(x, z, top, bottom, filter);
      heights[column * rows + row] = hit?.y ?? Number.NEGATIVE_INFINITY;
    }
    yield;
  }
  const closed = closeSlits(heights, columns, rows);
  return {
    heightAt(x, z) {
      const [column, row] = [Math.floor((x - left) / cell), Math.floor((z - front) / cell)];
      const isOver = column >= 0 && row >= 0 && column < columns && row < rows;
      return isOver ? closed[column * rows + row] : Number.NEGATIVE_INFINITY;
    },
  };
}
