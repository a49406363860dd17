import type { Chart } from "../bake/atlas-layout.ts";
import { sideOf } from "../bake/bake-plan.ts";
import { type LightMap, type LightScene, placeOfHit } from "../bake/light-scene.ts";
import { createRay, createTracer } from "../bake/tracer.ts";
import type { Room } from "../rooms/room.ts";
import { homeCamera } from "./cover-view.ts";

/** Places of the samples within a pixel: a square turned a little, so that edges come out even. */
const SAMPLES = [
  [0.125, 0.375],
  [0.625, 0.125],
  [0.375, 0.875],
  [0.875, 0.625],
] as const;

export interface CoverInput {
  room: Room;
  maps: readonly LightMap[];
  charts: ReadonlyMap<unknown, Chart>;
  /** What the camera sees. */
  scene: LightScene;
  /** Finished atlases, `images[state][atlas]`. */
  images: readonly (readonly Uint8Array[])[];
  /** By state, four bytes a pixel. */
  covers: readonly Uint8Array[];
}

/**
 * Paints rows of the covers, which show the room on nothing: in all lighting states at once, since
 * they differ in nothing but the atlas.
 */
export function createCoverPainter(input: CoverInput) {
  const { room, maps, charts, scene, images, covers } = input;
  const tracer = createTracer(scene.bvh, scene.through);
  const ray = createRay();
  const chartOf = maps.map((map) => charts.get(map.patch));
  const place = { s: 0, t: 0 };
  const texel = { atlas: 0, x: 0, y: 0 };
  const camera = homeCamera(room);
  const side = sideOf(covers[0]!, 4);
  const atlasSides = images[0]!.map((image) => sideOf(image));

  /** Follows the ray to the first thing that is drawn: backs are not. */
  function find(): boolean {
    for (let tries = 0; tries < 64 && tracer.nearest(ray, 100); tries++) {
      const { hit } = tracer;
      const chart = chartOf[scene.owner[hit.triangle]!];
      if (chart && !hit.inside) {
        placeOfHit(scene, hit, place);
        texel.atlas = chart.atlas;
        texel.x = Math.min(chart.width - 1, place.s * chart.width) + chart.x;
        texel.y = Math.min(chart.height - 1, place.t * chart.height) + chart.y;
        return true;
      }
      const step = hit.distance + 1e-4;
      ray.ox += ray.dx * step;
      ray.oy += ray.dy * step;
      ray.oz += ray.dz * step;
    }
    return false;
  }

  return (fromRow: number, toRow: number) => {
    const sums = covers.map(() => [0, 0, 0]);
    for (let row = fromRow; row < toRow; row++) {
      for (let column = 0; column < side; column++) {
        for (const sum of sums) sum.fill(0);
        let found = 0;
        for (const [dx, dy] of SAMPLES) {
          const x = ((column + dx) / side) * 2 - 1;
          const y = 1 - ((row + dy) / side) * 2;
          [ray.ox, ray.oy, ray.oz] = camera.eye;
          [ray.dx, ray.dy, ray.dz] = camera.direction(x, y);
          if (!find()) continue;
          found++;
          sums.forEach((sum, state) => {
            addTexel(images[state]![texel.atlas]!, atlasSides[texel.atlas]!, sum);
          });
        }
        if (found === 0) continue;
        const at = (row * side + column) * 4;
        sums.forEach((sum, state) => {
          const cover = covers[state]!;
          for (let c = 0; c < 3; c++) cover[at + c] = sum[c]! / found;
          cover[at + 3] = (255 * found) / SAMPLES.length;
        });
      }
    }
  };

  function addTexel(image: Uint8Array, size: number, sum: number[]) {
    const at = (Math.floor(texel.y) * size + Math.floor(texel.x)) * 3;
    for (let c = 0; c < 3; c++) sum[c]! += image[at + c]!;
  }
}
