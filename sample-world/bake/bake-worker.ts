/*
 * Does one worker thread's part of a bake. A room's order makes it rebuild room, charts and light
 * maps for itself, around buffers and images that all workers share. Each stage order after that
 * is worked through piece by piece until none are left, and each message is answered with one
 * reply.
 */
import { parentPort } from "node:worker_threads";
import { createCoverPainter } from "../covers/cover-painter.ts";
import { buildRoom } from "../rooms/index.ts";
import {
  type BakeOrder,
  type CrewOrder,
  piecesOf,
  restoreCharts,
  type StageOrder,
} from "./bake-plan.ts";
import { createLightMaps } from "./light-scene.ts";
import { createLightStages } from "./light-stages.ts";
import { createPainter } from "./picture.ts";
import { finishedLight, smoothLight } from "./smoothing.ts";

/** Sets everything up for a room; the result works on one stage after the other. */
function prepare(order: BakeOrder): (stage: StageOrder) => void {
  const { scene, buffers, images, covers, next } = order;
  const room = buildRoom(order.key, order.seed);
  const charts = restoreCharts(room, order.charts);
  const chartOf = new Map(charts.map((chart) => [chart.patch, chart]));
  const maps = createLightMaps(room, charts);
  const stages = createLightStages({ room, maps, scene, buffers, quality: order.quality });
  const paint = createPainter({ room, scene, buffers, images, light: finishedLight(buffers) });
  const view = { room, maps, charts: chartOf, scene: order.viewScene, images, covers };
  const paintCover = createCoverPainter(view);
  return ({ stage, pass }) => {
    const pieces = piecesOf(stage, maps, chartOf, covers);
    // Atomics.add answers the old value, so no two workers draw the same piece. With 10 pieces,
    // whoever draws 10 or more stops; the counter must be back at 0 before the next stage.
    for (let at = Atomics.add(next, 0, 1); at < pieces.length; at = Atomics.add(next, 0, 1)) {
      const { map: index, fromRow, toRow } = pieces[at]!;
      // Undefined for a cover, whose index is −1; only the last branch runs then, and it doesn't
      // read it.
      const map = maps[index]!;
      if (stage === "direct") stages.direct(map, fromRow, toRow);
      else if (stage === "cells") stages.cells(map);
      else if (stage === "bounce") stages.bounce(map, pass);
      else if (stage === "gather") stages.gather(map, fromRow, toRow, pass);
      else if (stage === "smooth") smoothLight(map, buffers, pass, fromRow, toRow);
      else if (stage === "paint") paint(chartOf.get(map.patch)!, map, fromRow, toRow);
      else paintCover(fromRow, toRow);
    }
  };
}

let work: ReturnType<typeof prepare>;

parentPort!.on("message", (order: CrewOrder) => {
  if ("stage" in order) work(order);
  else work = prepare(order);
  // Sent after the synchronous work above, so a reply means that this worker has nothing left to
  // write.
  parentPort!.postMessage("done");
});
