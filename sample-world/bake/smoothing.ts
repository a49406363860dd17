import { CHANNELS, type LightBuffers } from "./light-buffers.ts";
import type { LightMap } from "./light-scene.ts";

/** Passes with ever wider steps, each from one buffer into the other. */
export const SMOOTHING_STEPS = [1, 2, 4];

export function finishedLight(buffers: LightBuffers): Float32Array {
  return SMOOTHING_STEPS.length % 2 === 1 ? buffers.spare : buffers.soft;
}

const KERNEL = [1 / 16, 4 / 16, 6 / 16, 4 / 16, 1 / 16];
/** Share of the distance to other surfaces over which light hardly changes. */
const EVEN_SHARE = 0.16;
const LEAST = 0.004;
const MOST = 0.09;

/**
 * One pass of smoothing over rows of a light map: near other surfaces, where shade has shape, it
 * hardly reaches; in the open it takes the grain out. Lumels inside of solids are filled from
 * their neighbours.
 */
export function smoothLight(
  map: LightMap,
  buffers: LightBuffers,
  pass: number,
  fromRow: number,
  toRow: number,
): void {
  const { columns, rows, first } = map;
  const step = SMOOTHING_STEPS[pass]!;
  const [source, target] =
    pass % 2 === 0 ? [buffers.soft, buffers.spare] : [buffers.spare, buffers.soft];
  const { normals, reach } = buffers;
  const stepX = (map.patch.width / columns) * step;
  const stepY = (map.patch.height / rows) * step;
  const sum = new Float64Array(CHANNELS);
  for (let row = fromRow; row < toRow; row++) {
    for (let column = 0; column < columns; column++) {
      const lumel = first + row * columns + column;
      const own = reach[lumel]!;
      const spread = own > 0 ? Math.min(MOST, Math.max(LEAST, own * EVEN_SHARE)) : 1;
      const sharp = 1 / (2 * spread * spread);
      let weights = 0;
      sum.fill(0);
      for (let j = -2; j <= 2; j++) {
        const y = row + j * step;
        if (y < 0 || y >= rows) continue;
        for (let i = -2; i <= 2; i++) {
          const x = column + i * step;
          if (x < 0 || x >= columns) continue;
          const other = first + y * columns + x;
          if (reach[other]! === 0) continue;
          const distance = (i * stepX) ** 2 + (j * stepY) ** 2;
          let weight = KERNEL[i + 2]! * KERNEL[j + 2]! * Math.exp(-distance * sharp);
          if (other !== lumel) {
            const a = lumel * 3;
            const b = other * 3;
            const alike =
              (normals[a]! * normals[b]! +
                normals[a + 1]! * normals[b + 1]! +
                normals[a + 2]! * normals[b + 2]!) /
              16129;
            if (alike <= 0) continue;
            weight *= alike ** 96;
          }
          weights += weight;
          for (let c = 0; c < CHANNELS; c++) sum[c]! += source[other * CHANNELS + c]! * weight;
        }
      }
      const keep = weights < 1e-9;
      for (let c = 0; c < CHANNELS; c++) {
        target[lumel * CHANNELS + c] = keep ? source[lumel * CHANNELS + c]! : sum[c]! / weights;
      }
    }
  }
}
