import { Vector3 } from "three";
import { expect, it } from "vitest";
import { PELVIS_SEAT } from "../../body/pose/presence-seat-load-mode.ts";
import {
  createSeatTrajectoryFacts,
  standingCandidates,
  summarizeBodyFitFailure,
} from "./seat-trajectory.ts";

const owning = { seatBody: true, arrivalSupportVersion: 1 } as const;
const stepping = { ...owning, seatTurnSupportVersion: 1 } as const;
const fromTheSide = { entry: { role: "seat", method: "side-left" }, seatConstraint: {} };

it.each([
  [{}, stepping, [1, 0, 1.8, undefined]],
  [fromTheSide, undefined, [1, 1.2, 4.3, undefined]],
  [fromTheSide, owning, [2, 0, 2.15, undefined]],
  [{ seatConstraint: { supportMode: PELVIS_SEAT } }, stepping, [3, 0, 1.8, 0.8]],
])("times a way into a seat by who owns the arrival (%#)", (anchor, producer, expected) => {
  const { version, preparationDuration, movementDuration, legTransferDuration } =
    createSeatTrajectoryFacts(anchor, producer);
  expect([version, preparationDuration, movementDuration, legTransferDuration]).toEqual(expected);
});

it("sums up failed trials by reason, with the first and the last two", () => {
  const [a, b, c] = [{ reason: "deep" }, {}, { reason: "deep" }];
  expect(summarizeBodyFitFailure({ rejected: [a, b, c] })).toEqual({
    ...{ reason: "unproven", trials: 3, byReason: { deep: 2, unproven: 1 } },
    ...{ first: [a, b], last: [b, c], ms: null },
  });
});

it("rings a seat with the graph's own points, but not behind its back", () => {
  const points = [0.4, 0.5, 1.25, 1.3, -0.8].map((z) => new Vector3(0, 0, z));
  const graph = { nodes: points.map((point) => ({ point, links: [] })) };
  const ring = (forward?: Vector3) =>
    standingCandidates({ approach: new Vector3() }, { graph }, forward, 0.5).map((point) =>
      points.indexOf(point),
    );
  expect(ring(new Vector3(0, 0, 1))).toEqual([1, 2]);
  expect(ring()).toEqual([1, 2, 4]);
});
