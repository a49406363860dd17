import { expect, it, vi } from "vitest";
import { between, createRandom } from "../../../../../sample-world/random.ts";
import { LEVEL_ENOUGH } from "../../../body/surfaces/lying-strip.ts";
import { createGeometryQueries } from "../../../geometry/presence-geometry-runtime.ts";
import { block } from "../../../room-model/testing/box-room.ts";
import { openFloorSquares } from "./floor-squares.ts";

const seed = 7;

it(`finds the room's own heights with one look a square, seed ${seed}`, () => {
  const random = createRandom(seed);
  const objects = Array.from({ length: 30 }, (_, at) => {
    const [x, y, z] = [between(random, -1, 1), between(random, -0.3, 0.2), between(random, -1, 1)];
    const mesh = block(at, [x, y, z], [x + 0.5, y + 0.05, z + random()]);
    mesh.rotation.set(0.9 * random(), 7 * random(), 0);
    const kind = at % 2 ? "furniture" : "architecture";
    return { id: `${at}`, kind, nodes: [mesh], standable: at % 3 > 0 } as const;
  });
  const geometry = createGeometryQueries(objects);
  const looks = vi.spyOn(geometry, "upwardFaces");
  const squares = openFloorSquares(geometry, -0.2, 0.2);
  let found = 0;
  for (let count = 0; count < 3000; count += 1) {
    const [x, z] = [between(random, -1, 1), between(random, -1, 1)];
    const heights = [between(random, 0, 0.2), -0.2 * random()] as const;
    const question = [x, z, ...heights, true, LEVEL_ENOUGH, false, 0.1] as const;
    const hits = geometry.down(...question);
    expect(squares.down(...question)).toEqual(hits);
    found += hits.length;
  }
  expect(found).toBeGreaterThan(1000);
  expect(looks.mock.calls.length).toBeLessThanOrEqual(400);
});
