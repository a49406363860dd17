import { Vector3 } from "three";
import { expect, test } from "vitest";
import { isRoomLightRig, type RigLight, sampleExportedLightDirections } from "./exported-lights.ts";

const sun = { id: "Sun", type: "sun", direction: [0, -1, 0], energy: 3 };
const lamp = { id: "Lamp", type: "point", position: [2, 0, 0], energy: 50 };
const bulb = { id: "Bulb", type: "point", position: [0, 0, 2], energy: 20 };
const origin = new Vector3();
const rig = (states: Record<string, RigLight[]>) => ({
  coordinates: "gltf-y-up" as const,
  states: Object.entries(states).map(([state, lights]) => ({ state, lights })),
});

const near = { ...bulb, position: [0, 0, 0.1] };

test.each([
  ["a sun before lamps", [bulb, lamp, sun], "Sun", "Lamp"],
  ["the heaviest lamp without a sun", [bulb, lamp], "Lamp", "Bulb"],
  ["one light for both", [lamp], "Lamp", "Lamp"],
  ["another sun before none", [sun, { ...sun, id: "Moon", energy: 1 }], "Sun", "Moon"],
  [
    "no spot that shines away",
    [bulb, { ...lamp, type: "spot", direction: [1, 0, 0] }],
    "Bulb",
    "Bulb",
  ],
  [
    "lamps in reach as if at 0.25 m",
    [
      { ...near, energy: 1 },
      { ...lamp, energy: 65 },
    ],
    "Lamp",
    "Bulb",
  ],
  [
    "only lights that burn",
    [{ ...sun, enabled: false }, { ...lamp, hide_render: true }, { ...lamp, energy: 0 }, bulb],
    "Bulb",
    "Bulb",
  ],
])("the main light: %s", (_, lights, key, fill) => {
  const sample = sampleExportedLightDirections(rig({ day: lights }), "day", "day", 0, origin);
  expect([sample?.keyName, sample?.fillName]).toEqual([key, fill]);
});

test("between two states the lights turn, unless they oppose each other", () => {
  const noon = { ...sun, id: "Noon" };
  const low = { ...sun, id: "Low", direction: [-1, 0, 0] };
  const under = { ...sun, id: "Under", direction: [0, 1, 0] };
  const data = rig({ noon: [noon], low: [low], under: [under] });
  const turned = sampleExportedLightDirections(data, "noon", "low", 0.5, origin)!;
  expect(turned.direction.distanceTo(new Vector3(1, 1, 0).normalize())).toBeLessThan(1e-6);
  const opposed = sampleExportedLightDirections(data, "noon", "under", 0.5, origin)!;
  expect([opposed.direction.y, opposed.keyName]).toEqual([1, "Under"]);
  const unknown = sampleExportedLightDirections(data, "missing", "low", 0, origin)!;
  expect(unknown.keyName).toBe("Low");
  expect(sampleExportedLightDirections(data, "missing", "gone", 0, origin)).toBeNull();
});

test("a rig stays within its bounds", () => {
  const states = (count: number, lights: number) =>
    rig(Object.fromEntries(Array.from({ length: count }, (_, n) => [n, Array(lights).fill(sun)])));
  expect([states(32, 128), states(33, 1), states(1, 129), null].map(isRoomLightRig)).toEqual([
    true,
    false,
    false,
    false,
  ]);
});
