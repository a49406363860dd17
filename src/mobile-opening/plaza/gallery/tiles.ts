import { ui } from "../../../localization/ui-text.ts";
import { roomThumbnailUrl } from "../../feed/catalog-client.ts";
import { roomCuration } from "../../feed/order/room-curation.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { el, mark } from "../elements.ts";
import { cellsInView, type HexCell } from "./hex-geometry.ts";
import type { Honeycomb } from "./honeycomb.ts";

export interface Tile {
  element: HTMLElement;
  /** None for a room without a cover, or whose cover failed. */
  image: HTMLImageElement | null;
  /** The title, until the cover has come. */
  fallback: HTMLElement;
  room: RoomEntry;
  cover: string;
  cell?: HexCell;
}

function createTile(room: RoomEntry, index: number, loading: "lazy" | "eager"): Tile {
  const cover = roomThumbnailUrl(room);
  const fallback = el("span", "hex-image-fallback");
  const face = el("span", "hex-face", {}, fallback);
  const element = el("button", "hex-tile", { tabindex: -1, "data-index": index }, face);
  const tile: Tile = { element, image: null, fallback, room, cover };
  if (!cover) return tile;
  // Only a picture read with anonymous access can be handed to the sphere.
  const image = el("img", "", { crossorigin: "anonymous", draggable: false, loading, src: cover });
  image.addEventListener("error", () => {
    // A host that grants no such access may still show it here.
    if (image.crossOrigin) return image.removeAttribute("crossorigin");
    tile.image = null;
    image.remove();
  });
  image.addEventListener("load", () => fallback.remove());
  // A cover seen before is there at once. Taking its title out later would cost the page a layout.
  if (image.complete && image.naturalWidth > 0) fallback.remove();
  face.append(image);
  tile.image = image;
  return tile;
}

function label({ element, image, fallback, room }: Tile): void {
  const curated = roomCuration(room) !== undefined;
  const p0 = room.title;
  mark(element, { curated });
  element.ariaLabel = curated ? ui("选择精选方案{p0}", { p0 }) : ui("选择{p0}", { p0 });
  fallback.textContent = p0;
  if (image) image.alt = p0;
}

function place(tile: Tile, cell: HexCell): void {
  tile.cell = cell;
  const { style } = tile.element;
  style.left = `${cell.x - cell.width / 2}px`;
  style.top = `${cell.y - cell.height / 2}px`;
  style.width = `${cell.width}px`;
  style.height = `${cell.height}px`;
}

/** Elements for the cells in and near view. A pan moves only the world that holds them. */
export function createTiles(world: HTMLElement, comb: Honeycomb) {
  const byCell = new Map<number, Tile>();

  function drop(index: number) {
    byCell.get(index)?.element.remove();
    byCell.delete(index);
  }

  function tileFor(index: number): Tile {
    const room = comb.rooms[index];
    const known = byCell.get(index);
    if (known?.room === room) return known;
    // A newer record of the same room keeps the picture, which would blink otherwise.
    const isSame = known?.room.id === room.id && known.cover === roomThumbnailUrl(room);
    if (!isSame) drop(index);
    // Behind the planet nobody sees the tiles, and their covers needn't come.
    const tile = isSame ? known : createTile(room, index, comb.atPlanet ? "lazy" : "eager");
    tile.room = room;
    label(tile);
    if (!isSame) world.append(tile.element);
    byCell.set(index, tile);
    return tile;
  }

  return {
    byCell: byCell as ReadonlyMap<number, Tile>,
    /** Answers how many cells are in view. Those that are covered get no elements. */
    render(covered: boolean): number {
      const { offset, nearestIndex } = comb.motion;
      const inSight = cellsInView(comb.layout, offset);
      const cells = covered ? [] : inSight;
      const inView = new Set(cells.map(({ index }) => index));
      for (const index of byCell.keys()) if (!inView.has(index)) drop(index);
      for (const cell of cells) {
        const tile = tileFor(cell.index);
        if (tile.cell !== cell) place(tile, cell);
        if (!comb.atPlanet && tile.image?.loading === "lazy") tile.image.loading = "eager";
        mark(tile.element, { selected: comb.selected && cell.index === nearestIndex });
      }
      world.style.transform = `translate(${offset.x}px, ${offset.y}px)`;
      return inSight.length;
    },
    relabel: () => byCell.forEach(label),
    /** Tiles whose cover failed are made anew when they are next rendered. */
    dropFailed() {
      for (const [index, { cover, image }] of byCell) if (cover && !image) drop(index);
    },
  };
}

export type Tiles = ReturnType<typeof createTiles>;
