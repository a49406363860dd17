import { Box3, Vector3 } from "three";
import { expect, test } from "vitest";
import { openSampleRoom } from "../../../../../sample-world/testing/sample-room.ts";
import { createGeometryQueries } from "../../../../mobile-opening/geometry/geometry-queries.ts";
import { linearCongruence } from "../../../linear-congruence.ts";
import { createFreeSpace } from "./free-space.ts";

const SEED = 5;

test(`seed ${SEED}: what counts as free is clear, most that is clear counts, and a room may move`, () => {
  const { root } = openSampleRoom("living");
  const geometry = createGeometryQueries([{ kind: "furniture", nodes: [root], standable: false }]);
  const space = createFreeSpace(geometry);
  const box = new Box3().setFromObject(root);
  const size = box.getSize(new Vector3());
  const counts = { clear: 0, free: 0 };
  for (const lift of [0, 0.3]) {
    root.position.set(lift, lift / 10, 0);
    root.updateMatrixWorld(true);
    const random = linearCongruence(SEED);
    for (let body = 0; body < 3000; body += 1) {
      const feet = body % 3 ? 0 : 0.6 * random();
      const start = new Vector3(random(), 0, random()).multiply(size).add(box.min);
      start.y = feet + 0.05 + 0.35 * random();
      const end = new Vector3(random() - 0.5, 0, random() - 0.5).multiplyScalar(0.6).add(start);
      const radius = 0.03 + 0.1 * random();
      const isClear = geometry.capsuleClear(start, end, radius, 0);
      const isFree = space.around(feet, 1)(start, end, radius);
      if (isFree && !isClear) expect.fail(`${[...start]} to ${[...end]}, radius ${radius}`);
      counts.clear += +isClear;
      counts.free += +isFree;
    }
  }
  expect(counts.free).toBeGreaterThan(0.5 * counts.clear);
  expect(counts.clear).toBeLessThan(5000);
});
