import { Group, Vector3 } from "three";
import { expect, it } from "vitest";
import type { PlacementOccupant } from "../room-model/room-context.ts";
import {
  createHumanPlacementOccupancyRevision,
  createHumanPlacementOccupants,
  HumanPlacementOccupantsUnavailable,
  type OccupantProvider,
} from "./human-placement-occupants.ts";

const person: PlacementOccupant = {
  kind: "human",
  position: new Vector3(),
  radius: 0.22,
  minY: 0,
  maxY: 1.7,
};

function reader(getHumanOccupants?: OccupantProvider) {
  const live = { root: new Group(), loadGeneration: 1 };
  const options = { owner: { ...live }, getContext: () => live, getHumanOccupants };
  return { live, read: createHumanPlacementOccupants(options) };
}

it.each<unknown>([
  [[person, { ...person, kind: "pet" }]],
  [[{ ...person, radius: 0 }]],
  [[{ ...person, minY: 2 }]],
  [[null]],
  [undefined],
] as const)("refuses the whole stream when it is %j", (rows) => {
  const { read } = reader(() => rows as PlacementOccupant[]);
  expect(read).toThrow(HumanPlacementOccupantsUnavailable);
});

it("answers the rows, or nobody without a provider, but never for another load", () => {
  expect(reader(() => [person]).read()).toEqual([person]);
  const { live, read } = reader();
  expect(read()).toEqual([]);
  live.loadGeneration += 1;
  expect(read).toThrow("Human placement owner changed");
});

it("counts moves of a millimetre and more, twice a second at most", () => {
  const position = new Vector3();
  let time = 0;
  const revision = createHumanPlacementOccupancyRevision({
    getHumanOccupants: () => [{ ...person, position }],
    now: () => time,
  });
  const steps = [
    [0, 0],
    [500, 0.0004],
    [999, 0.002],
    [1000, 0.002],
    [900, 0.004],
  ];
  const seen = steps.map((step) => {
    [time, position.x] = step;
    return revision();
  });
  expect(seen).toEqual([1, 1, 1, 2, 3]);
});
