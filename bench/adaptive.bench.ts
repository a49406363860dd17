/** What the adaptive engine asks of the page's thread. It needs no renderer, so it runs here. */

import {
  directResident,
  FRAME,
  walkTo,
} from "../src/mobile-opening/adaptive/routine/testing/directed-resident.ts";
import { openAdaptiveRoom } from "../src/mobile-opening/room-model/testing/adaptive-room.ts";
import type { BenchLine } from "./compare.ts";

const [FRAME_MS, SLICE_MS] = [33, 16];

const { room } = await openAdaptiveRoom("studio");
const { director, root, native, run } = await directResident(room);
await run(0.5);
const byDistance = room.graph.nodes
  .map(({ point }) => point)
  .filter((point) => room.graph.route(room.home, point))
  .sort((a, b) => b.distanceTo(room.home) - a.distanceTo(room.home));
let time = 1;

/** The usual walking frame on the way across the room, or back. */
function walkingFrameMs(): number {
  const destination = root.position.distanceTo(room.home) < 0.1 ? byDistance[0] : room.home;
  const { sessionId } = director.dispatch(walkTo(destination));
  const times: number[] = [];
  for (;;) {
    const start = performance.now();
    const frame = director.tick(FRAME, (time += FRAME));
    if (frame.soundFrame?.mode === "walk") times.push(performance.now() - start);
    if (frame.blocked || (frame.terminal && frame.sessionId === sessionId)) break;
  }
  if (root.position.distanceTo(destination) > 0.05) throw new Error("The walk didn't arrive");
  return times.sort((a, b) => a - b)[times.length >> 1];
}

/** Of the preparations of all seats of the room. */
async function longestStepMs(): Promise<number> {
  let longest = 0;
  for (const anchor of room.anchors.seats) {
    const plan = await native.prepareEnvironmentRequest({ id: "relax", anchor }, room.home, {
      onProgress: ({ maxAtomicMs }) => (longest = Math.max(longest, maxAtomicMs)),
    });
    if (plan?.status !== "ready") throw new Error(`No way onto seat ${anchor.key}`);
  }
  return longest;
}

export default [
  { name: "adaptive-frame", atMost: 0.3, rounds: 5, ratio: () => walkingFrameMs() / FRAME_MS },
  {
    name: "adaptive-longest-slice",
    atMost: 1,
    rounds: 7,
    ratio: async () => (await longestStepMs()) / SLICE_MS,
  },
] satisfies BenchLine[];
