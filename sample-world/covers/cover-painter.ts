import type { Chart } from "../bake/atlas-layout.ts";
import { sideOf } from "../bake/bake-plan.ts";
import { type LightMap, type LightScene, placeOfHit } from "../bake/light-scene.ts";
import { createRay, createTracer } from "../bake/tracer.ts";
import { mix } from "../paint/noise.ts";
import type { Room } from "../rooms/room.ts";
import { aimCamera, hiddenEdges } from "./cover-view.ts";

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
  /** All that the eye can see, window panes and both sides of cloth included. */
  scene: LightScene;
  /** Finished atlases, `images[state][atlas]`. */
  images: readonly (readonly Uint8Array[])[];
  /** `covers[view][state]`, three bytes a pixel. */
  covers: readonly (readonly Uint8Array[])[];
}

/** Paints rows of a cover in all lighting states at once: they differ in nothing but the atlas. */
export function createCoverPainter(input: CoverInput) {
  const { room, maps, charts, scene, images, covers } = input;
  const tracer = createTracer(scene.bvh, scene.through);
  const ray = createRay();
  const chartOf = maps.map((map) => charts.get(map.patch));
  const edgeOf = maps.map((map) => room.items[map.item]!.edge);
  const backdrops = room.backdrops.map(readColor);
  const place = { s: 0, t: 0 };
  const texel = { atlas: 0, x: 0, y: 0 };
  const side = sideOf(covers[0]![0]!);
  const atlasSides = images[0]!.map(sideOf);

  /** Follows the ray to the first thing that is drawn: no backs, no hidden walls. */
  function find(hidden: ReadonlySet<number>): boolean {
    for (let tries = 0; tries < 64 && tracer.nearest(ray, 100); tries++) {
      const { hit } = tracer;
      const owner = scene.owner[hit.triangle]!;
      const chart = chartOf[owner];
      const edge = edgeOf[owner];
      if (chart && !hit.inside && (edge === undefined || !hidden.has(edge))) {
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

  return (view: number, fromRow: number, toRow: number) => {
    const camera = aimCamera(room.covers[view]!);
    const hidden = hiddenEdges(room.floor, camera.eye);
    const sums = backdrops.map(() => [0, 0, 0]);
    for (let row = fromRow; row < toRow; row++) {
      for (let column = 0; column < side; column++) {
        for (const sum of sums) sum.fill(0);
        for (const [dx, dy] of SAMPLES) {
          const x = ((column + dx) / side) * 2 - 1;
          const y = 1 - ((row + dy) / side) * 2;
          [ray.ox, ray.oy, ray.oz] = camera.eye;
          [ray.dx, ray.dy, ray.dz] = camera.direction(x, y);
          const found = find(hidden);
          sums.forEach((sum, state) => {
            if (found) addTexel(images[state]![texel.atlas]!, atlasSides[texel.atlas]!, sum);
            else addBackdrop(backdrops[state]!, y, sum);
          });
        }
        const at = (row * side + column) * 3;
        sums.forEach((sum, state) => {
          for (let c = 0; c < 3; c++) covers[view]![state]![at + c] = sum[c]! / SAMPLES.length;
        });
      }
    }
  };

  function addTexel(image: Uint8Array, size: number, sum: number[]) {
    const at = (Math.floor(texel.y) * size + Math.floor(texel.x)) * 3;
    for (let c = 0; c < 3; c++) sum[c]! += image[at + c]!;
  }
}

function addBackdrop([low, high]: readonly (readonly number[])[], y: number, sum: number[]) {
  for (let c = 0; c < 3; c++) sum[c]! += mix(low![c]!, high![c]!, y * 0.5 + 0.5);
}

function readColor(pair: readonly [string, string]) {
  return pair.map((code) => [1, 3, 5].map((at) => Number.parseInt(code.slice(at, at + 2), 16)));
}
