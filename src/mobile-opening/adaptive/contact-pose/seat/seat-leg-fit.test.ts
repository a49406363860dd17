import { expect, it } from "vitest";
import { solveSeatedLeg } from "./seat-leg-fit.ts";

const LEG = { upper: 0.45, lower: 0.45, ankle: 0.08, floorY: 0 };

it.each([
  [{ hipY: 0.5 }, "grounded", { kneeRise: 0.003, shinDrop: 0.423, shinForward: 0.153528 }],
  [{ hipY: 0.8 }, "hanging", { kneeRise: 0, shinForward: 0, footY: 0.35 }],
  [{ hipY: 0.54 }, "grounded", { footY: 0.09 }],
  [{ hipY: 0.1 }, "grounded", { kneeRise: 0.261, shinForward: 0.351481, footY: 0.08 }],
  [{ hipY: 0.5, lateral: 0.1 }, "grounded", { lateral: 0.054, kneeForward: 0.446738 }],
])("bends a leg at %o", (seat, mode, lengths) => {
  const near = Object.entries(lengths).map(([name, value]) => [name, expect.closeTo(value, 5)]);
  expect(solveSeatedLeg({ ...LEG, ...seat })).toMatchObject({ mode, ...Object.fromEntries(near) });
});

it("has no answer for a seat under the floor, or for no leg", () => {
  expect(solveSeatedLeg({ ...LEG, hipY: -0.2 })).toBeNull();
  expect(solveSeatedLeg({ ...LEG, hipY: 0.5, upper: 0.01 })).toBeNull();
});
