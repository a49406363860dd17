import { CylinderGeometry, Mesh } from "three";
import { expect, it } from "vitest";
import type { FurnitureSemantic } from "../geometry/presence-geometry-runtime.ts";
import { createFloorFootstepResolver, footstepSurface } from "./footstep-surfaces.ts";
import { collectFurniture } from "./room-furniture.ts";
import {
  applySampleBasicInteractions,
  type BasicRequirement,
} from "./sample-basic-interactions.ts";
import { block, boxRoom } from "./testing/box-room.ts";

const row = (category: string): FurnitureSemantic => ({
  sourceInstance: "7",
  instanceId: "piece",
  assetId: "asset",
  category,
  bounds: { min: [-0.5, -0.5, -0.5], max: [0.5, 0.5, 0.5] },
  pivot: [0, -0.5, 0],
});
const cube = (instance: unknown) => block(instance, [-0.5, -0.5, -0.5], [0.5, 0.5, 0.5]);

it("groups meshes by instance, and gives a category only to what stands where its row says", () => {
  const { root } = boxRoom([cube("7"), cube("07"), cube(7), cube(8)]);
  const [seven, eight, ...rest] = collectFurniture(root, [row("沙发")]);
  expect(seven).toMatchObject({
    category: "沙发",
    nodes: { length: 2 },
    contactIdentity: { status: "missing" },
  });
  expect(eight).toMatchObject({ category: null, contactIdentity: { status: "bounds-mismatch" } });
  expect(rest).toEqual([]);
  seven.nodes[0].position.x += 0.1;
  expect(collectFurniture(root, [row("沙发")])[0].category).toBeNull();
});

it("measures a turned piece by its vertices", () => {
  const pouf = new Mesh(new CylinderGeometry(0.5, 0.5, 1)).rotateY(Math.PI / 4);
  pouf.userData.source_instance = 7;
  const [item] = collectFurniture(boxRoom([pouf]).root, [row("椅子")]);
  expect(item.category).toBe("椅子");
  expect(item.bounds.max.x).toBeCloseTo(0.5);
});

it("measures a piece without the pieces that hang below its meshes", () => {
  const [bed, pillow] = [cube(7), cube(8).translateY(0.5)];
  const [seven, eight] = collectFurniture(boxRoom([bed.add(pillow)]).root, [row("床")]);
  expect([seven.category, seven.bounds.max.y, eight.bounds.max.y]).toEqual(["床", 0.5, 1]);
});

it("believes one claim on a moved piece that names all of it", () => {
  const chair = cube(7).translateX(1);
  chair.userData.instanceId = "piece";
  const moved = { sourceInstance: 7, instanceId: "piece", category: "椅子", nodes: [chair] };
  const { root } = boxRoom([chair]);
  const collect = (...movedInstances: (typeof moved)[]) =>
    collectFurniture(root, [row("")], { movedInstances })[0];
  expect(collect(moved)).toMatchObject({
    category: "椅子",
    contactIdentity: { status: "runtime-moved" },
  });
  for (const claims of [
    [moved, moved],
    [{ ...moved, nodes: [cube(7)] }],
    [{ ...moved, category: "床" }],
  ]) {
    expect(collect(...claims)).toMatchObject({
      category: null,
      contactIdentity: { reason: "moved-instance-identity-mismatch" },
    });
  }
});

const hammock = { namespace: "stock-legacy-third", value: "户外吊床" };

it.each<[string, Partial<BasicRequirement>[], boolean]>([
  ["", [{}], true],
  ["", [{ sourceCategory: undefined }], true],
  ["", [{}, {}], false],
  ["", [{ action: "relax" }], false],
  ["", [{ assetId: "other" }], false],
  ["椅子", [{}], false],
  ["户外家具", [{ taxonomy: hammock }], true],
  ["户外家具", [{ taxonomy: { ...hammock, value: "吊篮" } }], false],
])("makes a bed of a sample room's %j by %j: %s", (sourceCategory, changes, isRepaired) => {
  const bed = {
    sourceInstance: 7,
    instanceId: "piece",
    assetId: "asset",
    category: "床",
    action: "sleep",
  } as const;
  const required = changes.map((change) => ({ ...bed, sourceCategory, ...change }));
  const catalog = {
    schema: "tolvane-sample-basic-interactions",
    version: 1,
    rooms: { room: { modelSha256: "a", required } },
  };
  const rows = [row(sourceCategory)];
  const repaired = applySampleBasicInteractions(rows, catalog, {
    roomId: "room",
    modelSha256: "a",
  });
  expect(repaired).toEqual(isRepaired ? [{ ...row("床"), basicRequirement: "sleep" }] : rows);
  expect(applySampleBasicInteractions(rows, catalog, { roomId: "room", modelSha256: "b" })).toBe(
    rows,
  );
});

it("hears a rug before the floor beneath it, and no table", () => {
  const floor = Object.assign(block(-1, [-2, -0.1, -2], [2, 0, 2]), { name: "Tiled hall" });
  const [rug, table] = [block(0, [0, 0, 0], [1, 0.01, 1]), block(1, [-1, 0, -1], [0, 0.2, 0])];
  boxRoom([rug, table], { floors: [floor] }).root.updateMatrixWorld(true);
  const surfaceAt = createFloorFootstepResolver(
    [floor],
    [
      { category: "地毯", nodes: [rug] },
      { category: "桌子", nodes: [table] },
    ],
  );
  expect([surfaceAt(0.4, 0.5, 0), surfaceAt(-0.4, -0.5, 0), surfaceAt(5, 0, 0)]).toEqual([
    "carpet",
    "concrete",
    "wood",
  ]);
  const names = ["rug-01", "rug_01", "textile", { material: { name: "Lawn" } }, "wood carpet"];
  expect(names.map((name) => footstepSurface(name, ""))).toEqual([
    "carpet",
    "",
    "",
    "grass",
    "carpet",
  ]);
});
