import { smoothstep } from "../paint/noise.ts";
import type { Paint, Rgb } from "../paint/paint.ts";
import type { Room } from "../rooms/room.ts";
import type { Chart } from "./atlas-layout.ts";
import { createDirectLight, SUNNY_STATES } from "./direct-light.ts";
import { CHANNELS, type LightBuffers } from "./light-buffers.ts";
import type { LightMap, LightScene } from "./light-scene.ts";
import { createSurface, readSurface } from "./surface.ts";
import { createTracer } from "./tracer.ts";

/** Above this linear value highlights are eased towards white instead of being cut off. */
const SHOULDER = 0.5;
const WHITE = 0.97;

function ease(value: number): number {
  if (value <= SHOULDER) return value;
  const room = WHITE - SHOULDER;
  return SHOULDER + room * (1 - Math.exp(-(value - SHOULDER) / room));
}

const BACK_LIGHT = 0.7;

/** With others this far away, in metres, no thin shadow falls between two lumels. */
const OPEN = 0.15;
/** Share of the sun that counts as all of it. */
const FULL = 0.995;

/** How much a surface would gain if the wall at `distance` in front of it were gone. */
function openTo(distance: number, facing: number): number {
  return smoothstep(0.15, 0.85, facing) * (1 - smoothstep(0.15, 0.6, distance));
}

const GAMMA = Uint8Array.from({ length: 4096 }, (_, i) => {
  const value = i / 4095;
  return Math.round(
    255 * (value <= 0.0031308 ? value * 12.92 : 1.055 * value ** (1 / 2.4) - 0.055),
  );
});

export interface PictureInput {
  room: Room;
  scene: LightScene;
  buffers: LightBuffers;
  /** `images[state][atlas]`, three bytes a texel. */
  images: Uint8Array[][];
  /** The buffer that smoothing ended in. */
  light: Float32Array;
}

/** Paints rows of a chart: texture × light, sunlight at full sharpness, padding included. */
export function createPainter({ room, scene, buffers, images, light }: PictureInput) {
  const direct = createDirectLight(room, createTracer(scene.bvh, scene.through), 1);
  const surface = createSurface();
  const color: Rgb = [0, 0, 0];
  const glow: Rgb = [0, 0, 0];
  const soft = new Float32Array(CHANNELS);
  const sun = [0, 0];
  /** Sunlight at the lumels around, by state, and the least distance of other surfaces there. */
  const around = { sun: [0, 0], reach: 0 };

  /** Light between the four nearest lumels; those inside of solids stayed dark and don't count. */
  function readLight(map: LightMap, s: number, t: number) {
    const x = Math.min(map.columns - 1, Math.max(0, s * map.columns - 0.5));
    const y = Math.min(map.rows - 1, Math.max(0, t * map.rows - 0.5));
    const column = Math.floor(x);
    const row = Math.floor(y);
    let weights = 0;
    around.sun.fill(0);
    around.reach = Infinity;
    soft.fill(0);
    for (let corner = 0; corner < 4; corner++) {
      const [i, j] = [corner & 1, corner >> 1];
      const weight = (i ? x - column : 1 - x + column) * (j ? y - row : 1 - y + row);
      if (weight <= 0) continue;
      const lumel = map.first + (row + j) * map.columns + column + i;
      if (light[lumel * CHANNELS] === 0) continue;
      for (let state = 0; state < SUNNY_STATES; state++) {
        around.sun[state]! += buffers.sun[lumel * SUNNY_STATES + state]! * weight;
      }
      around.reach = Math.min(around.reach, buffers.reach[lumel]!);
      weights += weight;
      for (let c = 0; c < CHANNELS; c++) soft[c]! += light[lumel * CHANNELS + c]! * weight;
    }
    if (weights === 0) soft.set(buffers.mean);
    else for (let c = 0; c < CHANNELS; c++) soft[c]! /= weights;
  }

  /**
   * Backs of furniture lie in the dark while their wall stands, and are seen only once the
   * cut-away hides it: they get the light that would then fall on them.
   */
  function lightBacks() {
    const { minX, maxX, minZ, maxZ } = room.floor;
    const { x, z, nx, nz } = surface;
    const open = Math.max(
      openTo(maxX - x, nx),
      openTo(x - minX, -nx),
      openTo(maxZ - z, nz),
      openTo(z - minZ, -nz),
    );
    if (open === 0) return;
    for (let c = 0; c < CHANNELS; c++) {
      soft[c] = Math.max(soft[c]!, buffers.mean[c]! * BACK_LIGHT * open);
    }
  }

  /**
   * In the open the lumels around tell full light and full shade; elsewhere the rim of the sun does.
   * Only the edge between takes many rays.
   */
  function readSun(paint: Paint, state: number): number {
    if (around.sun[state] === 0) return 0;
    let total = 0;
    for (const side of [1, -1] as const) {
      const weight = side === 1 ? 1 : (paint.through ?? 0);
      const cosine = weight && direct.sunCosine(surface, side, state) * weight;
      if (cosine === 0) continue;
      if (around.reach > OPEN && around.sun[state]! > FULL * cosine) {
        total += cosine;
        continue;
      }
      const few = direct.sunShare(surface, side, state, "rim");
      const even = few === 0 || few === 1;
      total += cosine * (even ? few : direct.sunShare(surface, side, state, "fine"));
    }
    return total;
  }

  return (chart: Chart, map: LightMap, fromRow: number, toRow: number) => {
    const { patch } = chart;
    const furniture = room.items[chart.item]!.instance >= 0;
    const targets = images.map((atlases) => atlases[chart.atlas]!);
    for (let y = fromRow; y < toRow; y++) {
      for (let x = 0; x < chart.width; x++) {
        readSurface(patch, (x + 0.5) / chart.width, (y + 0.5) / chart.height, surface);
        const at = (chart.y + y) * chart.atlasSize + chart.x + x;
        patch.paint.color(surface, color);
        readLight(map, surface.s, surface.t);
        if (furniture) lightBacks();
        for (let state = 0; state < SUNNY_STATES; state++) {
          sun[state] = readSun(patch.paint, state);
        }
        for (let state = 0; state < targets.length; state++) {
          const { exposure, balance, sunColor } = room.lights[state]!;
          glow.fill(0);
          patch.paint.glow?.(surface, state, glow);
          for (let c = 0; c < 3; c++) {
            const arriving = soft[state * 3 + c]! + (sun[state] ?? 0) * sunColor[c]!;
            const value = ease(color[c]! * arriving * exposure * balance[c]! + glow[c]!);
            targets[state]![at * 3 + c] = GAMMA[Math.round(value * 4095)]!;
          }
        }
      }
    }
  };
}

/** Repeats a chart's border outwards, once all its rows are painted. */
export function padChart(chart: Chart, image: Uint8Array): void {
  const { x, y, width, height, padding, atlasSize } = chart;
  for (let row = -padding; row < height + padding; row++) {
    for (let column = -padding; column < width + padding; column++) {
      if (row >= 0 && row < height && column >= 0 && column < width) continue;
      const fromX = x + Math.min(width - 1, Math.max(0, column));
      const fromY = y + Math.min(height - 1, Math.max(0, row));
      const from = (fromY * atlasSize + fromX) * 3;
      image.copyWithin(((y + row) * atlasSize + x + column) * 3, from, from + 3);
    }
  }
}
