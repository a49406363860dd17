import { describe, expect, test } from "vitest";
import {
  catalogFurnitureSemantics,
  semanticBoundsMatch,
  sourceInstanceKey,
} from "./furniture-semantics.ts";

const chair = (sourceInstance: unknown, more: object = {}) => ({
  sourceInstance,
  category: "椅子",
  pivotMode: "world-bounds-bottom-center",
  bounds: { min: [0, 0, 0], max: [1, 1, 1] },
  pivot: [0.5, 0, 0.5],
  ...more,
});

const read = (...objects: unknown[]) =>
  catalogFurnitureSemantics({ version: 1, coordinates: "gltf-y-up", objects });
const keys = (...objects: unknown[]) =>
  read(...objects).map(({ sourceInstance }) => sourceInstance);

test("a source instance is a plain whole number", () => {
  const values = [0, 12, "12", 2 ** 53 - 1, "007", "+1", "1e3", -3, 2.5, true, null, 2 ** 53];
  const expected = ["0", "12", "12", "9007199254740991"];
  expect(values.map(sourceInstanceKey)).toEqual([...expected, ...Array(8).fill(null)]);
});

describe("the catalogue", () => {
  test("keeps what it can trust of an entry", () => {
    const identity = { instanceId: "a", assetId: "b", sceneUuid: null };
    const entry = chair(3, { ...identity, category: "", name: " stool", parts: ["x"] });
    const { category, bounds, pivot } = entry;
    expect(read(entry)).toEqual([{ sourceInstance: "3", ...identity, category, bounds, pivot }]);
  });

  test.each([
    ["a pivot off the bottom's middle", { pivot: [0.5011, 0, 0.5] }],
    ["a box that is inside out", { bounds: { min: [1, 0, 0], max: [0, 1, 1] } }],
    ["no category and no identity", { category: "" }],
    ["a stable identity without a version", { identityStatus: "stable", sourceInstanceId: "s" }],
    ["an identity of an unknown scope", { sourceIdentityScope: "room" }],
    ["no instance", { instanceId: null }],
    ["itself as a parent", { sceneUuid: "u", parentSceneUuid: "u" }],
  ])("passes over an entry with %s", (_, more) => {
    expect(keys(chair(1, more), chair(2, { pivot: [0.5009, 0, 0.5] }))).toEqual(["2"]);
  });

  test("gives what two entries claim to neither, whole or not", () => {
    expect(keys(chair(12), chair("12"), chair(1))).toEqual(["1"]);
    const twin = { instanceId: "twin" };
    expect(keys(chair(2, twin), chair(3, { ...twin, pivot: null }), chair(4, twin))).toEqual([]);
  });

  test.each([{ version: 2 }, { coordinates: "z-up" }, { objects: Array(10_001).fill(null) }])(
    "refuses a document of another kind (%#)",
    (more) => {
      const document = { version: 1, coordinates: "gltf-y-up", objects: Array(10_000).fill(null) };
      expect(catalogFurnitureSemantics(document)).toEqual([]);
      expect(() => catalogFurnitureSemantics({ ...document, ...more })).toThrow(
        "家具元数据格式无效",
      );
    },
  );
});

test("a catalogued box fits one that is as large, give or take a hundredth", () => {
  const bounds = { min: [0, 1, 0], max: [5, 2, 1] } as { min: [0, 1, 0]; max: [5, 2, 1] };
  const fits = (x: number, z: number) =>
    semanticBoundsMatch({ bounds }, [0, 0, 0], [5 + x, 1, 1 + z], 1);
  expect([fits(0.05, 0.029), fits(0.06, 0), fits(0, 0.04)]).toEqual([true, false, false]);
});
