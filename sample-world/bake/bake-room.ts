import { homeCamera } from "../covers/cover-view.ts";
import type { RoomKey } from "../rooms/index.ts";
import { type Room, STATES } from "../rooms/room.ts";
import type { Chart } from "./atlas-layout.ts";
import {
  type BakeOrder,
  piecesOf,
  recordCharts,
  type Stage,
  type StageOrder,
} from "./bake-plan.ts";
import { shared } from "./bvh.ts";
import type { Crew } from "./crew.ts";
import { createLightBuffers, measureMean } from "./light-buffers.ts";
import { buildLightScene, buildViewScene, createLightMaps, type LightMap } from "./light-scene.ts";
import { BOUNCES, GATHER_STEPS } from "./light-stages.ts";
import { padChart } from "./picture.ts";
import { finishedLight, SMOOTHING_STEPS } from "./smoothing.ts";

/** Finished pictures, three bytes a pixel. */
export interface BakedImages {
  /** `atlases[state][atlas]` */
  atlases: Uint8Array[][];
  /** By state; square, with a fourth byte for what is seen through. */
  covers: Uint8Array[];
}

export interface BakeOptions {
  key: RoomKey;
  seed: number;
  /** 1 for the full number of rays. */
  quality: number;
  /** Side of a cover in pixels. */
  coverSize: number;
  crew: Crew;
  /** Share of the room that is done, 0..1. */
  onProgress(share: number): void;
}

/** Steps with their share of the time, for the progress only. */
const STEPS: readonly (StageOrder & { time: number })[] = [
  { stage: "direct", pass: 0, time: 0.3 },
  { stage: "cells", pass: 0, time: 0.01 },
  ...Array.from({ length: BOUNCES }, (_, pass) => ({ stage: "bounce" as Stage, pass, time: 0.01 })),
  ...GATHER_STEPS.map((_, pass) => ({ stage: "gather" as Stage, pass, time: 0.1 })),
  ...SMOOTHING_STEPS.map((_, pass) => ({ stage: "smooth" as Stage, pass, time: 0.02 })),
  { stage: "paint", pass: 0, time: 0.1 },
  { stage: "cover", pass: 0, time: 0.08 },
];

/** Lights a room and paints its atlases and covers, the same bytes for any number of workers. */
export async function bakeRoom(
  room: Room,
  charts: readonly Chart[],
  options: BakeOptions,
): Promise<BakedImages> {
  const maps = createLightMaps(room, charts);
  const chartOf = new Map(charts.map((chart) => [chart.patch, chart]));
  const order = writeOrder(room, charts, maps, options);
  const { buffers, images, covers, next } = order;
  const total = STEPS.reduce((sum, step) => sum + step.time, 0);
  let before = 0;
  await options.crew.run(order);
  for (const { stage, pass, time } of STEPS) {
    const pieces = piecesOf(stage, maps, chartOf, covers).length;
    next[0] = 0;
    const report = () =>
      options.onProgress((before + time * Math.min(1, Atomics.load(next, 0) / pieces)) / total);
    const clock = setInterval(report, 500);
    await options.crew.run({ stage, pass }).finally(() => clearInterval(clock));
    before += time;
    if (stage === "smooth") measureMean(buffers, finishedLight(buffers), floorMaps(room, maps));
    if (stage === "paint") padCharts(charts, images);
  }
  return { atlases: images, covers };
}

function writeOrder(
  room: Room,
  charts: readonly Chart[],
  maps: readonly LightMap[],
  { key, seed, quality, coverSize }: BakeOptions,
): BakeOrder {
  const picture = (side: number, bytes = 3) => new Uint8Array(shared(side * side * bytes));
  const atlasSide = (atlas: number) =>
    charts.find((chart) => chart.atlas === atlas)?.atlasSize ?? 0;
  return {
    key,
    seed,
    quality,
    charts: recordCharts(room, charts),
    scene: buildLightScene(maps),
    viewScene: buildViewScene(maps, room, homeCamera(room).seen),
    buffers: createLightBuffers(maps),
    images: STATES.map(() => room.atlases.map((_, atlas) => picture(atlasSide(atlas)))),
    covers: STATES.map(() => picture(coverSize, 4)),
    next: new Int32Array(shared(4)),
  };
}

/** The floor's upper side, on which the room's mean light is measured. */
function floorMaps(room: Room, maps: readonly LightMap[]): LightMap[] {
  const slab = room.items.findIndex(({ instance }) => instance === -1);
  return maps.filter(({ item, patch }) => item === slab && patch.normals[1]! > 0.9);
}

function padCharts(charts: readonly Chart[], images: Uint8Array[][]) {
  for (const chart of charts) {
    for (const atlases of images) padChart(chart, atlases[chart.atlas]!);
  }
}
