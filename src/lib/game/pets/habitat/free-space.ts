/**
 * Where nothing stands near a pet's body, which is most of a room. A search asks for the same few
 * square metres thousands of times, so what fills each narrow column of air is looked up only once.
 */
import { Box3, type Vector3 } from "three";
import type { PetGeometry } from "./pet-geometry.ts";

/** Metres. Columns and their height stay within the margins of what is prepared for a contact. */
const COLUMN_WIDTH = 0.08;
const STOREY = 0.1;
/** Of the body's size: how far above its feet the standing body reaches. */
const BODY_TOP = 0.66;
const SLICES = 31;
/** Two numbers for each column; a room with more is asked every time. */
const MAX_COLUMNS = 2 ** 16;
const MAX_LAYERS = 24;
const KNOWN = 1 << 31;

/** The air above one storey. Each column has a bit for each slice from `bottom` up. */
interface Layer {
  storey: number;
  size: number;
  bottom: number;
  sliceHeight: number;
  /** Slices with a triangle in them. */
  solid: Int32Array;
  /** Slices within the box of some mesh, which may be hollow and enclose a body. */
  boxed: Int32Array;
}

interface Room {
  revision: number;
  boxes: Box3[];
  /** Of the first column. */
  x: number;
  z: number;
  columns: number;
  rows: number;
  layers: Layer[];
}

const columnAt = (metres: number) => Math.floor(metres / COLUMN_WIDTH);

function survey(geometry: PetGeometry): Room {
  const boxes = geometry.meshDescriptors().map(({ queryBounds }) => queryBounds);
  const all = boxes.reduce((sum, box) => sum.union(box), new Box3());
  const [x, z] = [columnAt(all.min.x), columnAt(all.min.z)];
  const [columns, rows] = [columnAt(all.max.x) - x + 1, columnAt(all.max.z) - z + 1];
  return { revision: geometry.getRevision(), boxes, x, z, columns, rows, layers: [] };
}

/** The bits of the slices that a span of heights touches. */
function slicesOf({ bottom, sliceHeight }: Layer, low: number, high: number): number {
  const first = Math.max(0, Math.floor((low - bottom) / sliceHeight));
  const last = Math.min(SLICES - 1, Math.floor((high - bottom) / sliceHeight));
  return first > last ? 0 : (-1 << first) & ~(-2 << last);
}

function fillColumn(geometry: PetGeometry, room: Room, layer: Layer, column: number, row: number) {
  const { bottom, sliceHeight, solid, boxed } = layer;
  const air = new Box3();
  air.min.set((room.x + column) * COLUMN_WIDTH, bottom, (room.z + row) * COLUMN_WIDTH);
  air.max.copy(air.min).addScalar(COLUMN_WIDTH).y = bottom + SLICES * sliceHeight;
  air.expandByScalar(1e-6);
  const at = row * room.columns + column;
  solid[at] = KNOWN;
  for (const { triangle } of geometry.upwardFaces(air, -1)) {
    const { a, b, c } = triangle;
    solid[at] |= slicesOf(layer, Math.min(a.y, b.y, c.y), Math.max(a.y, b.y, c.y));
  }
  for (const box of room.boxes)
    if (box.intersectsBox(air)) boxed[at] |= slicesOf(layer, box.min.y, box.max.y);
}

export type FreeSpace = ReturnType<typeof createFreeSpace>;

export function createFreeSpace(geometry: PetGeometry) {
  let room: Room | undefined;

  function layerOf(around: Room, y: number, size: number): Layer {
    const storey = Math.round(y / STOREY);
    const known = around.layers.find((each) => each.storey === storey && each.size === size);
    if (known) return known;
    if (around.layers.length >= MAX_LAYERS) around.layers.length = 0;
    const cells = around.columns * around.rows;
    const layer = {
      storey,
      size,
      bottom: (storey - 0.5) * STOREY,
      sliceHeight: (STOREY + BODY_TOP * size) / SLICES,
      solid: new Int32Array(cells),
      boxed: new Int32Array(cells),
    };
    around.layers.push(layer);
    return layer;
  }

  return {
    /**
     * Answers whether a capsule of a body at height `y` is certainly clear; if not, the room has to
     * be asked. It holds for one batch of the geometry.
     */
    around(y: number, size: number) {
      if (room?.revision !== geometry.getRevision()) room = survey(geometry);
      const { x, z, columns, rows } = room;
      const here = room;
      if (!(columns * rows <= MAX_COLUMNS) || !Number.isFinite(y + size)) return () => false;
      const layer = layerOf(room, y, size);
      const { bottom, sliceHeight, solid, boxed } = layer;
      return (start: Vector3, end: Vector3, radius: number): boolean => {
        const low = Math.min(start.y, end.y) - radius;
        const high = Math.max(start.y, end.y) + radius;
        const west = columnAt(Math.min(start.x, end.x) - radius) - x;
        const east = columnAt(Math.max(start.x, end.x) + radius) - x;
        const north = columnAt(Math.min(start.z, end.z) - radius) - z;
        const south = columnAt(Math.max(start.z, end.z) + radius) - z;
        const isInside =
          low >= bottom &&
          high <= bottom + SLICES * sliceHeight &&
          west >= 0 &&
          north >= 0 &&
          east < columns &&
          south < rows;
        if (!isInside) return false;
        const slices = slicesOf(layer, low, high);
        for (let row = north; row <= south; row += 1) {
          for (let column = west; column <= east; column += 1) {
            const at = row * columns + column;
            if (!solid[at]) fillColumn(geometry, here, layer, column, row);
            if (solid[at] & slices) return false;
          }
        }
        const column = columnAt((start.x + end.x) / 2) - x;
        const row = columnAt((start.z + end.z) / 2) - z;
        const middle = (start.y + end.y) / 2;
        return !(boxed[row * columns + column] & slicesOf(layer, middle, middle));
      };
    },
  };
}
