import { Vector3 } from "three";
import { between, createRandom } from "../sample-world/random.ts";
import { ROOM_KEYS, type RoomKey } from "../sample-world/rooms/index.ts";
import { openSampleRoom } from "../sample-world/testing/sample-room.ts";
import {
  createSlowFloor,
  lengthOf,
} from "../src/mobile-opening/published-floor/testing/slow-floor.ts";
import { BODY_CLEARANCE } from "../src/mobile-opening/published-floor/tolvane-coarse-navigation.ts";
import { createTolvanePlayableRoom } from "../src/mobile-opening/published-floor/tolvane-playable-floor.ts";
import type { BenchLine } from "./compare.ts";

const STOPS = 12;

/** Our routes between all pairs of some random places, over the shortest clear ways between them. */
function detour(key: RoomKey): number {
  const { root, floor } = openSampleRoom(key);
  const { graph, home } = createTolvanePlayableRoom({ root });
  const slow = createSlowFloor(root, floor, BODY_CLEARANCE);
  const wayFromHome = slow.waysFrom(home);
  const random = createRandom(1);
  const stops: Vector3[] = [];
  while (stops.length < STOPS) {
    const x = between(random, floor.minX, floor.maxX);
    const stop = graph.destination(new Vector3(x, 0, between(random, floor.minZ, floor.maxZ)));
    if (stop && wayFromHome(stop) < Infinity) stops.push(stop);
  }
  let [ours, shortest] = [0, 0];
  for (const from of stops) {
    const wayTo = slow.waysFrom(from);
    for (const to of stops) {
      ours += lengthOf(graph.route(from, to)!);
      shortest += wayTo(to);
    }
  }
  return ours / shortest;
}

export default [
  {
    name: "resident-route-length",
    atMost: 1.1,
    rounds: 1,
    ratio: () => Math.max(...ROOM_KEYS.map(detour)),
  },
] satisfies BenchLine[];
