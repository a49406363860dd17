import { LIFT } from "./direct-light.ts";
import { CHANNELS } from "./light-buffers.ts";
import { type LightMap, type LightScene, placeOfHit } from "./light-scene.ts";
import { fraction, STEP_A, share } from "./sampling.ts";
import type { Surface } from "./surface.ts";
import { createRay, type Tracer } from "./tracer.ts";

export interface Gatherer {
  /** How far away other surfaces were at the last gathering, as a harmonic mean in metres. */
  reach: number;
  /** Share of the last rays that began inside of a solid. */
  buried: number;
  /**
   * Adds the light that other surfaces send to one side of a point. `cells` holds what each cell
   * sends; `key` shifts the rays, so that neighbours see different parts of the room.
   */
  add(from: GatherPoint, rays: number, cells: Float32Array, sum: Float32Array): void;
}

export interface GatherPoint {
  surface: Surface;
  side: 1 | -1;
  key: number;
  weight: number;
}

export function createGatherer(
  maps: readonly LightMap[],
  scene: LightScene,
  tracer: Tracer,
): Gatherer {
  const ray = createRay();
  const place = { s: 0, t: 0 };

  /** Cell that the ray's hit point belongs to. */
  function hitCell(map: LightMap): number {
    placeOfHit(scene, tracer.hit, place);
    const column = Math.min(map.cellColumns - 1, (place.s * map.cellColumns) | 0);
    const row = Math.min(map.cellRows - 1, (place.t * map.cellRows) | 0);
    return map.firstCell + row * map.cellColumns + column;
  }

  return {
    reach: 0,
    buried: 0,
    add({ surface, side, key, weight }, rays, cells, sum) {
      const nx = surface.nx * side;
      const ny = surface.ny * side;
      const nz = surface.nz * side;
      ray.ox = surface.x + nx * LIFT;
      ray.oy = surface.y + ny * LIFT;
      ray.oz = surface.z + nz * LIFT;
      // Two directions at right angles to the normal, without a special case for any normal.
      const sign = nz >= 0 ? 1 : -1;
      const a = -1 / (sign + nz);
      const b = nx * ny * a;
      const startA = share(key, 7);
      const startB = share(key, 8);
      let [closeness, buried] = [0, 0];
      for (let i = 0; i < rays; i++) {
        const angle = fraction(startA + i * STEP_A) * Math.PI * 2;
        const square = fraction(startB + (i + 0.5) / rays);
        const x = Math.cos(angle) * Math.sqrt(square);
        const y = Math.sin(angle) * Math.sqrt(square);
        const z = Math.sqrt(1 - square);
        ray.dx = x * (1 + sign * nx * nx * a) + y * b + z * nx;
        ray.dy = x * sign * b + y * (sign + ny * ny * a) + z * ny;
        ray.dz = -x * sign * nx - y * ny + z * nz;
        if (!tracer.nearest(ray, 100)) continue;
        closeness += 1 / Math.max(0.004, tracer.hit.distance);
        const owner = maps[scene.owner[tracer.hit.triangle]!]!;
        if (tracer.hit.inside && !owner.patch.paint.through) {
          buried++;
          continue;
        }
        const cell = hitCell(owner) * CHANNELS;
        for (let c = 0; c < CHANNELS; c++) sum[c]! += (cells[cell + c]! * weight) / rays;
      }
      this.reach = rays / Math.max(1, closeness);
      this.buried = buried / rays;
    },
  };
}
