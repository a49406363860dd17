import { shared } from "./bvh.ts";
import type { LightMap } from "./light-scene.ts";

/** Red, green and blue in each of the three lighting states. */
export const CHANNELS = 9;

/** What the stages of a bake hand on to each other, by lumel or by cell. */
export interface LightBuffers {
  /** Light from windows and lamps, then the finished light without sun. */
  soft: Float32Array;
  /** Room for a filter's other side. */
  spare: Float32Array;
  /** Sunlight that arrives by day and in the evening: share × cosine. */
  sun: Float32Array;
  /** Surface direction, −127 to 127 an axis: light isn't smoothed around corners. */
  normals: Int8Array;
  /** Distance over which light may be smoothed, in metres; 0 inside of solids. */
  reach: Float32Array;
  /** Mean light on the floor. */
  mean: Float32Array;
  /** Light that a cell sends back, by bounce: one is read while the other is written. */
  cells: [Float32Array, Float32Array];
  cellDirect: Float32Array;
  cellColor: Float32Array;
}

export function createLightBuffers(maps: readonly LightMap[]): LightBuffers {
  const last = maps.at(-1)!;
  const lumels = last.first + last.columns * last.rows;
  const cells = last.firstCell + last.cellColumns * last.cellRows;
  const floats = (count: number) => new Float32Array(shared(count * 4));
  return {
    soft: floats(lumels * CHANNELS),
    spare: floats(lumels * CHANNELS),
    sun: floats(lumels * 2),
    normals: new Int8Array(shared(lumels * 3)),
    reach: floats(lumels),
    mean: floats(CHANNELS),
    cells: [floats(cells * CHANNELS), floats(cells * CHANNELS)],
    cellDirect: floats(cells * CHANNELS),
    cellColor: floats(cells * 3),
  };
}

/** Measures the mean light over some light maps once smoothing has finished. */
export function measureMean(
  buffers: LightBuffers,
  light: Float32Array,
  maps: readonly LightMap[],
): void {
  let count = 0;
  buffers.mean.fill(0);
  for (const map of maps) {
    for (let lumel = map.first; lumel < map.first + map.columns * map.rows; lumel++) {
      if (buffers.reach[lumel]! === 0) continue;
      count++;
      for (let c = 0; c < CHANNELS; c++) buffers.mean[c]! += light[lumel * CHANNELS + c]!;
    }
  }
  for (let c = 0; c < CHANNELS; c++) buffers.mean[c]! /= Math.max(1, count);
}
