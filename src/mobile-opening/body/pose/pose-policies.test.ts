import { describe, expect, test } from "vitest";
import {
  assessPresenceSkinCollision,
  createPresenceSkinContactPolicy,
} from "./presence-collision-policy.ts";
import {
  classifyFreeStandingSoleSupport,
  type FreeStandingInputs,
} from "./presence-free-standing-support-policy.ts";
import { inspectOriginalSupportProjection } from "./presence-support-projection.ts";

describe("skin inside the room", () => {
  const rows = (count: number, fields: object) =>
    Array.from({ length: count }, (_, index) => ({ meshId: "body", index, ...fields }));
  const weights = (shares: Record<string, number>) => () =>
    Object.entries(shares).map(([role, weight]) => ({ role, weight }));
  const trunk = weights({ Spine: 0.4, Hips: 0.1, LeftArm: 0.5 });
  const sideways = { depth: 0.5, horizontal: [{ hit: { distance: 0.02 } }] };

  test.each([
    ["much of the trunk, shallow", rows(100, { depth: 0.01 }), trunk, 0, "soft-contact"],
    ["four deep vertices of the trunk", rows(4, { depth: 0.034 }), trunk, 0, "blocked"],
    ["17 of a hundred", rows(17, { depth: 0.1 }), trunk, 100, "soft-contact"],
    ["18 of a hundred", rows(18, { depth: 0.1 }), trunk, 100, "blocked"],
    ["a whole leg", rows(100, { depth: 0.1 }), weights({ LeftUpLeg: 1 }), 0, "soft-contact"],
    ["a short way out to the side", rows(4, sideways), trunk, 0, "soft-contact"],
    [
      "3.2 cm to the side",
      rows(4, { horizontal: [{ hit: { distance: 0.032 } }] }),
      trunk,
      0,
      "blocked",
    ],
    ["no known way out", rows(4, { horizontal: [{ hit: null }] }), trunk, 0, "soft-contact"],
  ])("%s", (_, intersections, readInfluences, coreVertices, status) => {
    const hits = { intersectionCount: intersections.length, intersections };
    expect(assessPresenceSkinCollision(hits, { readInfluences, coreVertices }).status).toBe(status);
  });

  test("a vertex counts once, with its deepest sighting", () => {
    const policy = createPresenceSkinContactPolicy({ readInfluences: trunk });
    for (const depth of [0.01, 0.05, 0.04]) policy.observe({ meshId: "body", index: 7, depth });
    expect(policy.result()).toMatchObject({
      count: 1,
      coreCount: 1,
      deepCoreCount: 1,
      maxExit: 0.05,
    });
  });

  test("a record that leaves rows out is refused", () => {
    const hits = { intersectionCount: 3, intersections: rows(2, { depth: 0.001 }) };
    expect(assessPresenceSkinCollision(hits)).toMatchObject({
      reason: "unresolved-original-skin-overlap",
    });
  });
});

describe("soles during a gesture", () => {
  const sole = (minGap: number, missing = 0) => ({
    samples: 9,
    missing,
    minGap,
    maxGap: minGap + 0.048,
  });
  const soles = (left: number, right = left) => ({
    floor: { Left: sole(left), Right: sole(right) },
  });
  const onTheSpot = {
    authorizedStandingMotion: true,
    phase: "free",
    sourceCurrent: true,
    rootInside: true,
  };
  const recovers = (reason: string) => ({ status: "recover", reason: `free-standing-${reason}` });

  test.each<[FreeStandingInputs, object]>([
    [{ unsupportedSeconds: 9 }, { classification: "bilateral-heel-toe-contact" }],
    [soles(0.002, 0.1), { classification: "single-sole-contact", supportSides: ["Left"] }],
    [
      { floor: { Left: sole(0.002), Right: sole(0.03, 1) } },
      { classification: "transient-swing-floor-missing", remainingSeconds: 0.25, correctionY: 0 },
    ],
    [soles(0.02), { correctionY: expect.closeTo(-0.01328, 9), requiresCorrection: true }],
    [soles(-0.008), { correctionY: expect.closeTo(0.012, 9) }],
    [{ ...soles(0.02), correctionUsedY: 0.03 }, recovers("correction-outside-bound")],
    [{ ...soles(0.02), unsupportedSeconds: undefined }, recovers("support-window-expired")],
    [soles(-0.07), recovers("deep-floor-penetration")],
    [soles(0.002, 0.16), recovers("lift-outside-bound")],
    [{ floor: { Left: sole(0) } }, recovers("original-soles-unavailable")],
    [{ rootDeltaY: 0.09 }, recovers("root-drift")],
    [{ sourceCurrent: false }, recovers("source-changed")],
    [{ walking: true }, { status: "not-applicable" }],
  ])("%j", (inputs, expected) => {
    const all = { ...onTheSpot, ...soles(0.002), unsupportedSeconds: 0.2, ...inputs };
    expect(classifyFreeStandingSoleSupport(all)).toMatchObject(expected);
  });
});

test("a load is judged against the hull of its supports, seen from above", () => {
  const supports = [
    [0, 0, 0],
    [2, 1, 2],
    [1, 5, 1],
    [0, 0, 2],
    [1, 0, 0],
    [2, 0, 0],
  ];
  const within = inspectOriginalSupportProjection(supports, [1.5, 9, 1]);
  expect(within).toMatchObject({ inside: true, signedEdgeDistance: 0.5 });
  expect(within?.hull).toHaveLength(4);
  expect(inspectOriginalSupportProjection(supports, [5, 0, 6])).toMatchObject({
    inside: false,
    signedEdgeDistance: -5,
  });
  expect(inspectOriginalSupportProjection(supports.slice(0, 3), [1, 0, 1])).toBeNull();
});
