import type { MapPlace } from "../sphere/sphere-types.ts";
import { cellsInView, type HexLayout, offsetForCell, type Point } from "./hex-geometry.ts";
import { distanceBetween } from "./hex-motion.ts";

/** How many of the cells around this one show a room that the sphere shows too, and how many could. */
export function coverage(
  rooms: readonly { id: string }[],
  islands: readonly MapPlace[],
  layout: HexLayout,
  cell: number,
) {
  const shown = new Set(islands.map(({ id }) => id));
  const inView = cellsInView(layout, offsetForCell(layout, cell));
  const covered = inView.filter(({ index }) => shown.has(rooms[index].id)).length;
  return { covered, required: Math.min(inView.length, islands.length) };
}

/** The mean distance from `centre` of the `count` points nearest to it. */
function spread(points: readonly Point[], centre: Point, count: number): number {
  const distances = points.map((point) => distanceBetween(point, centre)).sort((a, b) => a - b);
  return distances.slice(0, count).reduce((sum, distance) => sum + distance, 0) / count;
}

/**
 * The rooms in an order that puts the focused one into the middle cell and its neighbours on the
 * sphere around it, each on its side, so that photographs travel outward and seldom cross.
 */
export function matchSphereToMap<Room extends { id: string }>(
  rooms: readonly Room[],
  islands: readonly MapPlace[],
  layout: HexLayout,
  focusedId: string,
): Room[] {
  const order = [...rooms];
  const put = (id: string, index: number) => {
    const from = order.findIndex((room) => room.id === id);
    if (from >= 0) [order[from], order[index]] = [order[index], order[from]];
  };
  // Cells are numbered outward, so these come sorted by their distance from the anchor.
  const [middle, ...around] = cellsInView(layout, offsetForCell(layout, 0));
  const free = new Set(islands.filter(({ id }) => id !== focusedId));
  const cells = around.slice(0, free.size);
  const centre = islands.find(({ id }) => id === focusedId) ?? layout.anchor;
  const shrink = spread([...free], centre, cells.length) / spread(cells, middle, cells.length);
  put(focusedId, middle.index);
  for (const cell of cells) {
    const wanted = {
      x: centre.x + (cell.x - middle.x) * shrink,
      y: centre.y + (cell.y - middle.y) * shrink,
    };
    const island = [...free].reduce((a, b) =>
      distanceBetween(b, wanted) < distanceBetween(a, wanted) ? b : a,
    );
    free.delete(island);
    put(island.id, cell.index);
  }
  return order;
}
