/*
 * Tests the two halves of the seat walking tail: proposing points that a certifier approves, and
 * later leading a walk along the stored ones. A fake certifier answers with proofs that can be
 * spoiled from a chosen x on, or can retire the source while it is being asked. The seat faces +Z,
 * so the tail runs along the x axis and results are compared as whole millimetres.
 */
import { Quaternion, Vector3 } from "three";
import { expect, it } from "vitest";
import { finish } from "../geometry/presence-geometry-runtime.ts";
import {
  type CorridorRequest,
  proposeSeatWalkingTail,
  SEAT_WALKING_TAIL_SCHEMA,
  type StandingVerdict,
  seatWalkingCorridorRoute,
} from "./presence-seat-walking-tail.ts";

const at = (x: number, y = 0) => new Vector3(x, y, 0);
const millimetres = (points: Vector3[] | null) =>
  points?.map(({ x }) => Math.round(1000 * x)) ?? null;

/**
 * Two poses are claimed because the arrival heading lies sideways to the seated one; a single pose
 * would be expected only if both were equal.
 */
const proofOf = (point: Vector3, arrival: Quaternion, seated: Quaternion): StandingVerdict => ({
  status: "ready",
  schema: "marquil-seat-standing-entry/v1",
  coverage: "original-neutral-stand-and-idle-sole-envelope-plus-all-original-vertex-endpoints",
  continuousTrajectory: false,
  poses: 2,
  skinVertices: 100,
  maxBoneLengthError: 0,
  point: point.toArray(),
  arrivalQuaternion: arrival.toArray(),
  seatedQuaternion: seated.toArray(),
});

/** `reverseUpTo` is the x beyond which the body can't stand facing back. */
function propose({ targetX = 0.2, remainingChecks = 20, reverseUpTo = 1, retiresAt = 1 }) {
  let isCurrent = true;
  return finish(
    proposeSeatWalkingTail({
      ...{ origin: at(0), target: at(targetX), forward: new Vector3(0, 0, 1) },
      ...{ seatedQuaternion: new Quaternion(), remainingChecks },
      current: () => isCurrent,
      *certify(point, arrival, seated, reverse) {
        yield;
        // Changes after the generator was entered, so only the check that follows the proof can
        // notice it.
        isCurrent = point.x < retiresAt;
        // Past the limit the reverse proof carries the arrival rotation, which doesn't match the
        // one asked for.
        const back = point.x <= reverseUpTo ? reverse : arrival;
        return { ...proofOf(point, arrival, seated), reverseProof: proofOf(point, back, seated) };
      },
    }),
  );
}

// Each point costs two checks and so does the origin: six points make 14. With 4 checks, 4 / 2 - 1
// leaves one point; with 3, none. A failed reverse proof still costs two, hence 6 for one accepted
// point at 25 mm.
it.each([
  [{}, [25, 50, 75, 100, 125, 150], 14, null],
  [{ targetX: -0.06 }, [-25, -50], 6, null],
  [{ targetX: 0.02 }, [], 0, undefined],
  [{ remainingChecks: 3 }, [], 0, undefined],
  [{ remainingChecks: 4 }, [25], 4, null],
  [{ reverseUpTo: 0.03 }, [25], 6, "original-tail-stand-proof-incomplete"],
  [{ reverseUpTo: -1 }, [], 2, "original-tail-origin-not-bidirectionally-qualified"],
])("walks as far as checks and proofs go: %o", (options, points, checks, reason) => {
  const tail = propose(options);
  expect([millimetres(tail.points), tail.checks, tail.reason]).toEqual([points, checks, reason]);
  expect(tail.status).toBe(points.length ? "ready" : "unchanged");
  // Without points both sides are undefined, which also shows that no proof is returned.
  expect(tail.proof?.point).toEqual(tail.points.at(-1)?.toArray());
});

it("gives up when its source changes under a proof", () => {
  // Under the last one: no other begins after it.
  expect(() => propose({ retiresAt: 0.14 })).toThrow("Seat walking tail source retired");
});

const descriptor = {
  schema: SEAT_WALKING_TAIL_SCHEMA,
  originalStation: [0, 0, 0],
  station: [0.075, 0, 0],
  samples: [0.025, 0.05, 0.075].map((x) => at(x).toArray()),
} as const;

it.each<[string, Partial<CorridorRequest>, number[] | null]>([
  ["in", {}, [25, 50, 75]],
  ["out", { from: at(0.075), target: at(0) }, [50, 25, 0]],
  ["on from between two points", { from: at(0.03), remaining: [at(0.05), at(0.075)] }, [50, 75]],
  ["nowhere", { from: at(0.075) }, []],
  ["from above", { from: at(0, 0.004) }, null],
  ["to a point that wasn't proved", { target: at(0.06) }, null],
  ["against another remainder", { remaining: [at(0.075)] }, null],
  ["over a veto", { edgeAllowed: () => false }, null],
  ["with a gap", { descriptor: { ...descriptor, samples: descriptor.samples.slice(1) } }, null],
])("leads along the corridor: %s", (_, request, route) => {
  // Each row overrides part of a walk from 0 to 75 mm. The start is left out of the route, so
  // walking out gives 50, 25, 0.
  const found = seatWalkingCorridorRoute({
    from: at(0),
    target: at(0.075),
    descriptor,
    ...request,
  });
  expect(millimetres(found)).toEqual(route);
});
