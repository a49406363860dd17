import { parentPort, workerData } from "node:worker_threads";
import { createCoverPainter } from "../covers/cover-painter.ts";
import { buildRoom } from "../rooms/index.ts";
import { type BakeOrder, piecesOf, restoreCharts, type StageOrder } from "./bake-plan.ts";
import { createLightMaps } from "./light-scene.ts";
import { createLightStages } from "./light-stages.ts";
import { createPainter } from "./picture.ts";
import { finishedLight, smoothLight } from "./smoothing.ts";

const {
  key,
  seed,
  quality,
  scene,
  viewScene,
  buffers,
  images,
  covers,
  charts: records,
  next,
} = workerData as BakeOrder;
const room = buildRoom(key, seed);
const charts = restoreCharts(room, records);
const chartOf = new Map(charts.map((chart) => [chart.patch, chart]));
const maps = createLightMaps(room, charts);
const stages = createLightStages({ room, maps, scene, buffers, quality });
const paint = createPainter({ room, scene, buffers, images, light: finishedLight(buffers) });
const paintCover = createCoverPainter({
  room,
  maps,
  charts: chartOf,
  scene: viewScene,
  images,
  covers,
});

function work({ stage, pass }: StageOrder) {
  const pieces = piecesOf(stage, maps, chartOf, covers);
  const from = (pass % 2) as 0 | 1;
  for (let at = Atomics.add(next, 0, 1); at < pieces.length; at = Atomics.add(next, 0, 1)) {
    const { map: index, fromRow, toRow } = pieces[at]!;
    if (stage === "cover") {
      paintCover(index, fromRow, toRow);
      continue;
    }
    const map = maps[index]!;
    if (stage === "direct") stages.direct(map, fromRow, toRow);
    else if (stage === "cells") stages.cells(map);
    else if (stage === "bounce") stages.bounce(map, from);
    else if (stage === "gather") stages.gather(map, fromRow, toRow, from);
    else if (stage === "smooth") smoothLight(map, buffers, pass, fromRow, toRow);
    else paint(chartOf.get(map.patch)!, map, fromRow, toRow);
  }
}

parentPort!.on("message", (order: StageOrder) => {
  work(order);
  parentPort!.postMessage("done");
});
