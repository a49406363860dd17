import { Color, SRGBColorSpace } from "three";
import { CATEGORY } from "../../src/mobile-opening/body/furniture-categories.ts";
import type { Chart } from "../bake/atlas-layout.ts";
import { createSurface, readSurface } from "../bake/surface.ts";
import { hex, type Rgb } from "../paint/paint.ts";
import type { Room } from "../rooms/room.ts";
import type { Colouring } from "./colourings.ts";

/** How far a surface's mean colour may lie from a named one, as a share, and still be that colour. */
const TOLERANCE = { hue: 0.05, level: 0.3 };
const SAMPLES = 6;
const UPHOLSTERED = new Set<string>([CATEGORY.sofa, CATEGORY.bed, CATEGORY.chair]);

function meanColor({ patch }: Chart): Rgb {
  const surface = createSurface();
  const color: Rgb = [0, 0, 0];
  const mean: Rgb = [0, 0, 0];
  for (let at = 0; at < SAMPLES ** 2; at++) {
    const [s, t] = [at % SAMPLES, Math.floor(at / SAMPLES)].map((n) => (n + 0.5) / SAMPLES);
    readSurface(patch, s, t, surface);
    patch.paint.color(surface, color);
    for (let c = 0; c < 3; c++) mean[c] += color[c] / SAMPLES ** 2;
  }
  return mean;
}

function isColor(color: Rgb, named: Rgb): boolean {
  const [r, g, b] = color.map((value, c) => value / named[c]);
  const sameHue = Math.max(Math.abs(r / g - 1), Math.abs(b / g - 1)) < TOLERANCE.hue;
  return sameHue && Math.abs(g - 1) < TOLERANCE.level;
}

/** What the chart's linear colours are multiplied by; nothing for one that stays as it is. */
function factorOf(room: Room, chart: Chart, colouring: Colouring): Rgb | undefined {
  const { category, patches } = room.items[chart.item];
  if (category === "墙") return chart.patch === patches[0] ? hex(colouring.walls) : undefined;
  if (category === "地板") return chart.patch.normals[1] > 0.9 ? hex(colouring.floor) : undefined;
  if (!UPHOLSTERED.has(category)) return undefined;
  const color = meanColor(chart);
  const [from, to] =
    Object.entries(colouring.furniture).find(([named]) => isColor(color, hex(named))) ?? [];
  return from && to ? (hex(to).map((value, c) => value / hex(from)[c]) as Rgb) : undefined;
}

/** The new byte for each old one and channel. Highlights are the light's, and take less colour. */
function byteTable(factor: Rgb): Uint8Array {
  const table = new Uint8ClampedArray(3 * 256);
  const color = new Color();
  for (let byte = 0; byte < 256; byte++) {
    const { r: level } = color.setRGB(byte / 255, 0, 0, SRGBColorSpace);
    const strength = 1 - 0.6 * Math.max(0, (level - 0.7) / 0.3) ** 2;
    const [r, g, b] = factor.map((share) => level * share ** strength);
    const srgb = color.setRGB(r, g, b).convertLinearToSRGB().toArray();
    table.set(
      srgb.map((value) => 255 * value),
      3 * byte,
    );
  }
  return new Uint8Array(table);
}

/**
 * Copies of finished atlases, `images[state][atlas]`, in the colouring. The light stays as it was
 * baked, what the old colours threw back included: that is what makes a colouring cheap.
 */
export function recolour(
  room: Room,
  charts: readonly Chart[],
  images: readonly (readonly Uint8Array[])[],
  colouring: Colouring,
): Uint8Array[][] {
  const copies = images.map((atlases) => atlases.map((image) => new Uint8Array(image)));
  for (const chart of charts) {
    const factor = factorOf(room, chart, colouring);
    if (!factor) continue;
    const table = byteTable(factor);
    const { x, y, width, height, padding, atlasSize } = chart;
    for (const image of copies.map((atlases) => atlases[chart.atlas])) {
      for (let row = y - padding; row < y + height + padding; row++) {
        const first = 3 * (row * atlasSize + x - padding);
        const end = first + 3 * (width + 2 * padding);
        for (let at = first; at < end; at++) image[at] = table[3 * image[at] + (at % 3)];
      }
    }
  }
  return copies;
}
