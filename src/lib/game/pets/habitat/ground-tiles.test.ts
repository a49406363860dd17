import { Box3, Vector3 } from "three";
import { expect, test } from "vitest";
import { openSampleRoom } from "../../../../../sample-world/testing/sample-room.ts";
import { createGeometryQueries } from "../../../../mobile-opening/geometry/geometry-queries.ts";
import { linearCongruence } from "../../../linear-congruence.ts";
import { createGroundTiles, PAW_REACH, STEEPEST_NORMAL_Y } from "./ground-tiles.ts";
import { SUPPORT_NORMAL_Y } from "./pet-geometry.ts";

const SEED = 5;

test(`seed ${SEED}: a paw finds what a look down the room finds, also after the room has moved`, () => {
  const { root } = openSampleRoom("living");
  const geometry = createGeometryQueries([{ kind: "furniture", nodes: [root], standable: false }]);
  const tiles = createGroundTiles(geometry);
  const box = new Box3().setFromObject(root);
  const size = box.getSize(new Vector3());
  let found = 0;
  for (const lift of [0, 0.04]) {
    root.position.y = lift;
    root.updateMatrixWorld(true);
    const random = linearCongruence(SEED);
    for (let look = 0; look < 4000; look += 1) {
      const [x, z] = [box.min.x + random() * size.x, box.min.z + random() * size.z];
      const y = random() ** 2 * 0.7 - 0.06;
      const minNormalY = look % 2 ? SUPPORT_NORMAL_Y : STEEPEST_NORMAL_Y;
      const [top, bottom] = [y + PAW_REACH.above, y - PAW_REACH.below];
      const [hit] = geometry.surfaceDown(x, z, top, bottom, { minNormalY });
      expect(tiles.near(y)(x, z, minNormalY)?.y).toEqual(hit && expect.closeTo(hit.y, 9));
      if (hit) found += 1;
    }
  }
  expect(found).toBeGreaterThan(2000);
});
