/*
 * Tests the standing verdict and the search built on it in a box room with one table in the
 * middle. The first table of cases moves a point around and expects the matching reason. The
 * others run the whole search for its choice, its empty answers, and its abort when something
 * changes under it.
 */
import { Box3, Vector3 } from "three";
import { expect, it } from "vitest";
import { createGeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import type { PositionOptions } from "../../room-model/presence-placement.ts";
import { block, boxRoom } from "../../room-model/testing/box-room.ts";
import { findLegacyPlacementSpawn } from "./legacy-placement-spawn.ts";
import { inspectLegacyPlacementStanding } from "./legacy-placement-standing.ts";

const camera = { position: new Vector3(3, 3, 3) };
const table = () => block(1, [-0.6, 0, -0.6], [0.6, 0.7, 0.6]);

// At y -0.02 the floor is still within reach, at -0.05 the lookup starts below it, and at 0.1 the
// gap is too wide. At 0.706 the support is the table top, which is no floor. At x 0.7 the
// footprint reaches 0.52, which is 0.08 into the table.
it.each([
  [1.5, -0.02, undefined],
  [1.9, 0, "legacy-point-outside-room"],
  [1.5, 0.1, "legacy-point-floor-or-body-blocked"],
  [0, 0.706, "legacy-point-floor-or-body-blocked"],
  [0.7, 0, "legacy-point-floor-or-body-blocked"],
  [1.5, -0.05, "legacy-point-no-floor"],
  [Number.NaN, 0, "legacy-point-floor-invalid"],
])("judges standing at x %f, y %f", (x, y, reason) => {
  const { root, bounds } = boxRoom([table()]);
  const [floor, furniture] = root.children;
  const geometry = createGeometryQueries([
    { kind: "architecture", nodes: [floor], standable: true },
    { kind: "furniture", nodes: [furniture], standable: false },
  ]);
  const ground = { geometry, bounds, floorY: 0 };
  expect(inspectLegacyPlacementStanding(new Vector3(x, y, 0), ground).reason).toBe(reason);
});

it("finds the nearest free floor that its caller accepts", async () => {
  const { root, bounds } = boxRoom([table()]);
  const find = (options: PositionOptions) =>
    findLegacyPlacementSpawn(root, bounds, camera, { yieldControl() {}, ...options });
  // This lies inside the table, so the search has to move out: its edge at -0.6 less the footprint
  // of 0.18 gives about -0.8.
  const preferredPoint = new Vector3(-0.5, 0, 0);
  const nearest = await find({ preferredPoint });
  expect(nearest!.x).toBeCloseTo(-0.8, 1);
  expect(nearest!.y).toBeCloseTo(0.006);
  const accepted = await find({ preferredPoint, validateCandidate: async ({ x }) => x > 0 });
  expect(accepted!.x).toBeGreaterThan(0);
  // A radius of 9 round the point covers the room, which leaves no candidate.
  expect(await find({ avoidPoints: [{ point: preferredPoint, radius: 9 }] })).toBeNull();
  // A new Box3 is empty, which ends the search before it begins.
  expect(await findLegacyPlacementSpawn(root, new Box3(), camera)).toBeNull();
});

it.each(["owner", "bounds", "geometry"])("aborts when its %s changes meanwhile", async (what) => {
  const { root, bounds } = boxRoom([table()]);
  let isWanted = true;
  // Makes the change while a candidate is being judged and still accepts it, so only a later check
  // can reject the search.
  const validateCandidate = () => {
    if (what === "owner") isWanted = false;
    else (what === "bounds" ? bounds.max : root.children[1].position).x += 1;
    return true;
  };
  await expect(
    findLegacyPlacementSpawn(root, bounds, camera, { validateCandidate, current: () => isWanted }),
  ).rejects.toThrow(`Legacy placement spawn ${what} changed`);
});
