import type { Box3, Mesh, Triangle } from "three";
import { clamp } from "../../../lib/numbers.ts";
import { type TriangleVisit, visitBand } from "./band-triangles.ts";

/** A place on the plan of a room; world metres. */
export interface Spot {
  readonly x: number;
  readonly z: number;
}

/** Heights between which things are in the way. */
export interface Band {
  low: number;
  high: number;
}

/** Hears the cells of one row from the first to the last. */
type RowVisit = (row: number, first: number, last: number) => void;

const FINEST_CELL = 0.02;
/** A room of more than 200 m² gets larger cells. */
const MAX_CELLS = 500_000;

/**
 * The plan of all that stands in a body's way: a cell is taken when a triangle touches it. Distances
 * are measured exactly to the centres of taken cells, so every piece of a clear line is clear too.
 */
export class ObstacleMap {
  /** Side of a cell. */
  readonly cell: number;
  readonly columns: number;
  readonly rows: number;
  readonly #origin: Spot;
  readonly #taken: Uint8Array;
  /** Corners of the polygon that is being drawn, in cells: column and row of each. */
  readonly #outline = new Float64Array(12);

  /** The border is taken from the start, so that a body stays inside. */
  constructor({ min, max }: Box3) {
    const [width, depth] = [max.x - min.x, max.z - min.z];
    this.cell = Math.max(FINEST_CELL, Math.sqrt((width * depth) / MAX_CELLS));
    this.columns = Math.max(1, Math.ceil(width / this.cell));
    this.rows = Math.max(1, Math.ceil(depth / this.cell));
    this.#origin = { x: min.x, z: min.z };
    this.#taken = new Uint8Array(this.columns * this.rows);
    for (let row = 0; row < this.rows; row += 1) {
      const isEdge = row === 0 || row === this.rows - 1;
      this.#fill(row, 0, isEdge ? this.columns - 1 : 0);
      this.#fill(row, this.columns - 1, this.columns - 1);
    }
  }

  /** Cell centres lie at whole columns and rows. */
  columnOf(x: number): number {
    return (x - this.#origin.x) / this.cell - 0.5;
  }

  rowOf(z: number): number {
    return (z - this.#origin.z) / this.cell - 0.5;
  }

  centreOf(column: number, row: number): Spot {
    const { x, z } = this.#origin;
    return { x: x + (column + 0.5) * this.cell, z: z + (row + 0.5) * this.cell };
  }

  isTaken(column: number, row: number): boolean {
    return this.#taken[row * this.columns + column] === 1;
  }

  take(column: number, row: number): void {
    this.#fill(row, column, column);
  }

  /** Visits all cells that a triangle touches, seen from above. */
  visitCells({ a, b, c }: Triangle, visit: RowVisit): void {
    for (const [corner, { x, z }] of [a, b, c].entries()) {
      this.#outline[2 * corner] = this.columnOf(x);
      this.#outline[2 * corner + 1] = this.rowOf(z);
    }
    this.#visitOutline(6, visit);
  }

  /** Takes each cell under a part of the mesh that lies in that cell's own band, in short steps. */
  drawMesh(mesh: Mesh, bands: readonly Band[], bandOf: Uint8Array): Iterable<void> {
    const draws = bands.map(({ low, high }, band): TriangleVisit => {
      const take: RowVisit = (row, first, last) => {
        const end = row * this.columns + last;
        for (let cell = end - last + first; cell <= end; cell += 1) {
          if (bandOf[cell] === band) this.#taken[cell] = 1;
        }
      };
      return (points, a, b, c) => {
        let size = this.#traceEdge(points, a, b, low, high, 0);
        size = this.#traceEdge(points, b, c, low, high, size);
        this.#visitOutline(this.#traceEdge(points, c, a, low, high, size), take);
      };
    });
    const low = Math.min(...bands.map((band) => band.low));
    const high = Math.max(...bands.map((band) => band.high));
    return visitBand(mesh, low, high, (points, a, b, c) => {
      if (this.#isCovered(points, a, b, c)) return;
      for (const draw of draws) draw(points, a, b, c);
    });
  }

  /** The distance from a spot to the nearest obstacle, or `reach` if none is nearer. */
  clearanceAt(spot: Spot, reach: number): number {
    return this.#nearest(spot, spot, reach, 0);
  }

  /** Whether a disc can slide straight from one spot to another. */
  isClear(from: Spot, to: Spot, radius: number): boolean {
    return this.#nearest(from, to, radius, radius) >= radius;
  }

  /** Ends early with the first distance below `enough`. */
  #nearest(from: Spot, to: Spot, reach: number, enough: number): number {
    const [x, z] = [this.columnOf(from.x), this.rowOf(from.z)];
    const [dx, dz] = [this.columnOf(to.x) - x, this.rowOf(to.z) - z];
    const radius = reach / this.cell;
    const squaredLength = dx * dx + dz * dz || 1;
    const lastRow = Math.min(this.rows - 1, Math.max(z, z + dz) + radius);
    let nearest = reach;
    for (let row = Math.max(0, Math.ceil(Math.min(z, z + dz) - radius)); row <= lastRow; row += 1) {
      // The part of the line that comes within reach of this row.
      const start = dz ? dx * clamp((row - radius - z) / dz, 0, 1) : 0;
      const end = dz ? dx * clamp((row + radius - z) / dz, 0, 1) : dx;
      const first = Math.max(0, Math.ceil(x + Math.min(start, end) - radius));
      const last = Math.min(this.columns - 1, x + Math.max(start, end) + radius);
      for (let column = first; column <= last; column += 1) {
        if (!this.isTaken(column, row)) continue;
        const along = clamp(((column - x) * dx + (row - z) * dz) / squaredLength, 0, 1);
        const distance = Math.sqrt((column - x - along * dx) ** 2 + (row - z - along * dz) ** 2);
        nearest = Math.min(nearest, distance * this.cell);
        if (nearest < enough) return nearest;
      }
    }
    return nearest;
  }

  /**
   * Whether all cells around a small triangle are taken already, by what lies above or below it. Nine of
   * ten in a furnished room so need no outline.
   */
  #isCovered(points: Float32Array, a: number, b: number, c: number): boolean {
    const [x, z] = [points[a], points[a + 2]];
    const [x2, z2] = [points[b], points[b + 2]];
    const [x3, z3] = [points[c], points[c + 2]];
    const top = Math.max(0, Math.round(this.rowOf(Math.min(z, z2, z3))));
    const bottom = Math.min(this.rows - 1, Math.round(this.rowOf(Math.max(z, z2, z3))));
    const left = Math.max(0, Math.round(this.columnOf(Math.min(x, x2, x3))));
    const right = Math.min(this.columns - 1, Math.round(this.columnOf(Math.max(x, x2, x3))));
    for (let row = top; row <= bottom; row += 1) {
      for (let column = left; column <= right; column += 1) {
        if (!this.isTaken(column, row)) return false;
      }
    }
    return true;
  }

  /** Adds the ends of an edge's part between two heights to the outline, and answers its new size. */
  #traceEdge(points: Float32Array, a: number, b: number, low: number, high: number, size: number) {
    const y = points[a + 1];
    const rise = points[b + 1] - y;
    if (Math.max(y, y + rise) < low || Math.min(y, y + rise) > high) return size;
    for (let end = 0; end < 2; end += 1) {
      const along = rise ? (clamp(y + end * rise, low, high) - y) / rise : end;
      const x = points[a] + along * (points[b] - points[a]);
      const z = points[a + 2] + along * (points[b + 2] - points[a + 2]);
      this.#outline[size + 2 * end] = this.columnOf(x);
      this.#outline[size + 2 * end + 1] = this.rowOf(z);
    }
    return size + 4;
  }

  /** The outline is convex: in each row it covers all between its outermost edges. */
  #visitOutline(size: number, visit: RowVisit): void {
    const outline = this.#outline;
    let top = Infinity;
    let bottom = -Infinity;
    for (let at = 1; at < size; at += 2) {
      top = Math.min(top, outline[at]);
      bottom = Math.max(bottom, outline[at]);
    }
    const lastRow = Math.min(this.rows - 1, Math.round(bottom));
    for (let row = Math.max(0, Math.round(top)); row <= lastRow; row += 1) {
      let left = Infinity;
      let right = -Infinity;
      for (let at = 0, before = size - 2; at < size; before = at, at += 2) {
        const z = outline[before + 1];
        const dz = outline[at + 1] - z;
        if (Math.max(z, z + dz) < row - 0.5 || Math.min(z, z + dz) > row + 0.5) continue;
        const dx = outline[at] - outline[before];
        const start = dz ? dx * clamp((row - 0.5 - z) / dz, 0, 1) : 0;
        const end = dz ? dx * clamp((row + 0.5 - z) / dz, 0, 1) : dx;
        left = Math.min(left, outline[before] + Math.min(start, end));
        right = Math.max(right, outline[before] + Math.max(start, end));
      }
      visit(row, Math.max(0, Math.round(left)), Math.min(this.columns - 1, Math.round(right)));
    }
  }

  #fill(row: number, first: number, last: number): void {
    for (let column = first; column <= last; column += 1) {
      this.#taken[row * this.columns + column] = 1;
    }
  }
}
