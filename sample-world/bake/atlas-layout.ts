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
  /**
   * Texels around the chart that repeat its border, so that filtering never meets a neighbour,
   * not even in the smaller pictures that are drawn from afar.
   */
  padding: number;
}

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

interface Bin {
  id: string;
  size: number;
  used: number;
  charts: Chart[];
}

function tryDensity(room: Room, density: number, scale: number): Chart[] | undefined {
  const bins = room.atlases.map(
    ({ id, size }): Bin => ({ id, size: 2 * Math.round((size * scale) / 2), used: 0, charts: [] }),
  );
  const limit = Math.max(...bins.map(({ size }) => size));
  const padding = scale < 0.5 ? 2 : 4;
  const items = room.items
    .map((item, index) => {
      const patches = item.bakeOnly ? [] : item.patches;
      const charts = patches.map((patch) => measure(patch, index, density, padding, limit));
      const area = charts.reduce((sum, c) => sum + padded(c.width, c) * padded(c.height, c), 0);
      return { atlas: item.atlas, charts, area };
    })
    .sort((a, b) => Number(!a.atlas) - Number(!b.atlas) || b.area - a.area);
  for (const { atlas, charts, area } of items) {
    const bin = bins.find(({ id }) => id === atlas) ?? emptiest(bins, area);
    bin.used += area;
    bin.charts.push(...charts);
    if (bin.used > bin.size ** 2) return undefined;
  }
  bins.forEach(({ charts, size }, atlas) => {
    for (const chart of charts) Object.assign(chart, { atlas, atlasSize: size });
  });
  return bins.every(({ charts, size }) => pack(charts, size))
    ? bins.flatMap(({ charts }) => charts)
    : undefined;
}

/** The atlas with the largest share left over once `area` has come in. */
function emptiest(bins: readonly Bin[], area: number): Bin {
  const filled = ({ used, size }: Bin) => (used + area) / size ** 2;
  return bins.reduce((best, bin) => (filled(bin) < filled(best) ? bin : best));
}

const LEAST_TEXELS = 4;

function measure(
  patch: Patch,
  item: number,
  density: number,
  padding: number,
  limit: number,
): Chart {
  const texels = (metres: number) =>
    Math.min(
      limit - 2 * padding,
      Math.max(LEAST_TEXELS, Math.round(metres * density * patch.detail)),
    );
  const [width, height] = [texels(patch.width), texels(patch.height)];
  return { patch, item, atlas: 0, atlasSize: 0, x: 0, y: 0, width, height, padding };
}

/** Even, because lossy WebP keeps colour for blocks of 2 × 2: charts never share one. */
function padded(texels: number, { padding }: Chart): number {
  return 2 * (Math.ceil(texels / 2) + padding);
}

/**
 * Skyline packing, tallest first: each chart goes where its top ends lowest. Ties keep the order
 * of the room, so the layout never depends on anything but the room.
 */
function pack(charts: Chart[], size: number): boolean {
  const order = charts
    .map((chart, index) => ({ chart, index }))
    .sort(
      (a, b) =>
        b.chart.height - a.chart.height || b.chart.width - a.chart.width || a.index - b.index,
    );
  let skyline = [{ x: 0, y: 0, width: size }];
  for (const { chart } of order) {
    const [w, h] = [padded(chart.width, chart), padded(chart.height, chart)];
    let best: { x: number; y: number; at: number } | undefined;
    for (let at = 0; at < skyline.length; at++) {
      const y = restingHeight(skyline, at, w, size);
      if (y !== undefined && y + h <= size && (!best || y < best.y)) {
        best = { x: skyline[at]!.x, y, at };
      }
    }
    if (!best) return false;
    chart.x = best.x + chart.padding;
    chart.y = best.y + chart.padding;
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
