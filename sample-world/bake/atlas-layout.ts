import type { Patch } from "../mesh/patch.ts";
import type { Room } from "../rooms/room.ts";

/** Where a patch's texels lie: `width` × `height` of them from (`x`, `y`), without padding. */
export interface Chart {
  patch: Patch;
  /** Index into the room's items. */
  item: number;
  atlas: number;
  /** Side of that atlas in texels. */
  atlasSize: number;
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Texels around every chart that repeat its border, so that filtering never meets a neighbour. */
export const PADDING = 2;

/**
 * Gives every patch a rectangle in one of the room's atlases, at the highest common density that
 * fits. An item stays whole in one atlas, since a mesh has one material.
 */
export function layOutAtlases(room: Room, scale: number): Chart[] {
  let [low, high] = [4, 700 * scale];
  let best: Chart[] | undefined;
  while (high - low > Math.max(1, low * 0.005)) {
    const density = (low + high) / 2;
    const charts = tryDensity(room, density, scale);
    if (charts) {
      best = charts;
      low = density;
    } else high = density;
  }
  if (!best) throw new Error(`Room ${room.key} does not fit its atlases`);
  return best;
}

function tryDensity(room: Room, density: number, scale: number): Chart[] | undefined {
  const bins = room.atlases.map(({ id, size }) => ({ id, size: size * scale, used: 0 }));
  const byAtlas: Chart[][] = bins.map(() => []);
  const items = room.items
    .map((item, index) => {
      const charts = item.bakeOnly
        ? []
        : item.patches.map((patch) =>
            measure(patch, index, density, Math.max(...bins.map((b) => b.size))),
          );
      const area = charts.reduce((sum, c) => sum + padded(c.width) * padded(c.height), 0);
      return { item, charts, area };
    })
    .filter(({ charts }) => charts.length > 0)
    .sort((a, b) => Number(!a.item.atlas) - Number(!b.item.atlas) || b.area - a.area);
  for (const { item, charts, area } of items) {
    let atlas = bins.findIndex((bin) => bin.id === item.atlas);
    if (atlas < 0) {
      const room = (i: number) => 1 - (bins[i]!.used + area) / bins[i]!.size ** 2;
      atlas = bins.reduce((top, _, i) => (room(i) > room(top) ? i : top), 0);
    }
    bins[atlas]!.used += area;
    if (bins[atlas]!.used > bins[atlas]!.size ** 2) return undefined;
    for (const chart of charts) {
      chart.atlas = atlas;
      chart.atlasSize = bins[atlas]!.size;
      byAtlas[atlas]!.push(chart);
    }
  }
  return byAtlas.every((charts, i) => packShelves(charts, bins[i]!.size))
    ? byAtlas.flat()
    : undefined;
}

function measure(patch: Patch, item: number, density: number, limit: number): Chart {
  const texels = (metres: number) =>
    Math.min(limit - 2 * PADDING, Math.max(4, Math.round(metres * density * patch.detail)));
  return {
    patch,
    item,
    atlas: 0,
    atlasSize: 0,
    x: 0,
    y: 0,
    width: texels(patch.width),
    height: texels(patch.height),
  };
}

/** Even, because lossy WebP keeps colour for blocks of 2 × 2: charts never share one. */
function padded(texels: number): number {
  return 2 * Math.ceil(texels / 2 + PADDING);
}

/**
 * Skyline packing, tallest first: each chart goes where its top ends lowest. Ties keep the order
 * of the room, so the layout never depends on anything but the room.
 */
function packShelves(charts: Chart[], size: number): boolean {
  const order = charts
    .map((chart, index) => ({ chart, index }))
    .sort(
      (a, b) =>
        b.chart.height - a.chart.height || b.chart.width - a.chart.width || a.index - b.index,
    );
  let skyline = [{ x: 0, y: 0, width: size }];
  for (const { chart } of order) {
    const [w, h] = [padded(chart.width), padded(chart.height)];
    let best: { x: number; y: number; at: number } | undefined;
    for (let at = 0; at < skyline.length; at++) {
      const y = restingHeight(skyline, at, w, size);
      if (y !== undefined && y + h <= size && (!best || y < best.y)) {
        best = { x: skyline[at]!.x, y, at };
      }
    }
    if (!best) return false;
    chart.x = best.x + PADDING;
    chart.y = best.y + PADDING;
    skyline = raise(skyline, best.x, best.y + h, w);
  }
  return true;
}

type Skyline = { x: number; y: number; width: number }[];

function restingHeight(skyline: Skyline, from: number, width: number, size: number) {
  if (skyline[from]!.x + width > size) return undefined;
  let [y, left] = [0, width];
  for (let at = from; left > 0; at++) {
    y = Math.max(y, skyline[at]!.y);
    left -= skyline[at]!.width;
  }
  return y;
}

function raise(skyline: Skyline, x: number, y: number, width: number): Skyline {
  const end = x + width;
  const next: Skyline = [];
  for (const part of skyline) {
    const partEnd = part.x + part.width;
    if (partEnd <= x || part.x >= end) next.push(part);
    else {
      if (part.x < x) next.push({ ...part, width: x - part.x });
      if (part.x <= x) next.push({ x, y, width });
      if (partEnd > end) next.push({ x: end, y: part.y, width: partEnd - end });
    }
  }
  return next.reduce<Skyline>((merged, part) => {
    const last = merged.at(-1);
    if (last && last.y === part.y) last.width += part.width;
    else merged.push({ ...part });
    return merged;
  }, []);
}
