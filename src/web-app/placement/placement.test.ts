/*
 * Runs the placement rules on small boxes with exact numbers. One table gives
 * `checkFurniturePlacement` a furniture box, a floor outline and wall boxes, with the reason it
 * must return; the later tests pin one wall overlap, the size read from a mixed model and the
 * finished scene record. The floor and the single wall are shared, so a changed number there
 * shifts the meaning of several rows.
 */
import { expect, test } from "vitest";
import { type Box, checkFurniturePlacement, measureWallOverlap } from "./furniture-placement.ts";
import { buildSceneItemRecord, readModelSize } from "./scene-item.ts";

const box = (x0: number, z0: number, x1: number, z1: number, y = 0): Box => ({
  min: { x: x0, y, z: z0 },
  max: { x: x1, y: y + 1, z: z1 },
});
/** A U: a notch from x 2 to 3 reaches in to z 2. */
// biome-ignore format: a polygon
const floor = [[0, 0], [5, 0], [5, 4], [3, 4], [3, 2], [2, 2], [2, 4], [0, 4]].map(([x, z]) => ({ x, y: 0, z }));
/**
 * The wall starts at x 1: furniture that ends at 1.001 must still pass, while 1.01 must collide.
 */
const walls = [box(1, 0, 1.1, 1)];

// An `undefined` reason stands for a valid placement. With `false` as the fourth argument a box
// 0.5 above the floor passes, but one 0.031 below it still fails.
test.each<[string | undefined, Parameters<typeof checkFurniturePlacement>]>([
  ["furniture-bounds-unavailable", [box(1, 1, 0, 0), null, null]],
  ["floor-boundary-unavailable", [box(0, 0, 1, 1), floor.slice(0, 2), walls]],
  ["wall-collision-data-unavailable", [box(0, 0, 1, 1), floor, []]],
  [undefined, [box(0, 0, 2, 1), floor, [], true, true]],
  [undefined, [box(0, 0, 1.001, 1, 0.03), floor, walls]],
  ["furniture-not-on-floor", [box(0, 0, 1, 1, 0.031), floor, walls]],
  ["furniture-not-on-floor", [box(0, 0, 1, 1, -0.031), floor, walls]],
  [undefined, [box(0, 0, 1, 1, 0.5), floor, walls, false]],
  ["furniture-not-on-floor", [box(0, 0, 1, 1, -0.031), floor, walls, false]],
  ["furniture-outside-floor", [box(1.5, 1.5, 2.5, 2.5), floor, walls]],
  ["furniture-outside-floor", [box(-0.002, 1, 0.5, 2), floor, walls]],
  // Flush with the outline all round: beside the notch, in it, and across it.
  [undefined, [box(3, 2, 5, 4), floor, walls]],
  ["furniture-outside-floor", [box(2, 2, 3, 4), floor, walls]],
  ["furniture-crosses-floor-boundary", [box(0, 2, 5, 4), floor, walls]],
  ["furniture-crosses-floor-boundary", [box(1.5, 2.5, 3.5, 3), floor, walls]],
  ["furniture-crosses-floor-boundary", [box(1.5, 1.5, 3.5, 3), floor, walls]],
  ["furniture-wall-collision", [box(0, 0, 1.01, 1), floor, walls]],
])("placement %#: %s", (reason, given) => {
  expect(checkFurniturePlacement(...given)).toEqual({ valid: !reason, reason });
});

test("an overlap is that of the shrunk furniture with the whole wall", () => {
  // Shrunk by 0.01 on each side, the box spans x 0.01 to 1.04, y 0.01 to 0.99 and z 0.01 to 1.99.
  // Within the wall that leaves 0.04, 0.98 and 0.99, and the depth is the least of them.
  const { volume, depth } = measureWallOverlap(box(0, 0, 1.05, 2), walls[0], 0.01);
  expect(volume).toBeCloseTo(0.04 * 0.99 * 0.98);
  expect(depth).toBeCloseTo(0.04);
});

test("each measure of a model comes from the first record that has it", () => {
  // The zeros in `size` count as unknown, so the width comes from the metadata and the height from
  // the geometry's own 2, while the depth stays 0.5 despite `length: 9`.
  const geometry_data = { size: [0, 0.5, 0], height: 2 };
  const model = { geometry_data, metadata: { width: "80 cm", length: 9 }, width: 7 };
  expect(readModelSize(model).size).toEqual([0.8, 0.5, 2]);
});

test("a placed model is written at its origin, with the names that it has", () => {
  const model = {
    model_uuid: "u",
    model_secondary_category: { id: 0, name: " " },
    l2_name: "沙发",
    metadata: { use_position: "Decoration" },
  };
  // The middle of this footprint is (1, 0), so a centre of (3, 4) puts the origin at (2, 4).
  const footprint = { min: { x: 0, y: -1 }, max: { x: 2, y: 1 } };
  const placement = { center: { x: 3, y: 4 }, footprint, placementYaw: 0, yaw: 90 };
  expect(buildSceneItemRecord(model, placement, [2, 2, 1], 7)).toMatchObject({
    scene_uuid: "model_u_7",
    category_second_id: 0,
    二级分类: "沙发",
    三级分类: "model",
    assetType: "decoration",
    geometry_data: { position: [2, 4, 0], rotation: [-90, 0, 0], footprint: { min: [0, -1] } },
  });
});
