/*
 * Checks the plan parser, the clearance geometry and the three analyses, mostly on one L-shaped
 * home. Records are written with positive y, but parsing negates it, so expected points have
 * negative y. Positions are compared with a tolerance because the analyses answer in cell centres,
 * not in exact spots.
 */
import { expect, test } from "vitest";
import { createRandom } from "../../../sample-world/random.ts";
import { between, distance, distanceToSegment, type Point } from "../../lib/plane.ts";
import { analyseActivity } from "./activity.ts";
import { analyseAir } from "./air.ts";
import { buildAnalysisGrid, nearestCell } from "./analysis-grid.ts";
import { isClearSegment, isWalkablePoint, parseFloorPlan, spanOf } from "./floor-plan.ts";
import { analyseFlow } from "./flow.ts";

/** From x, y, x, y, … */
const points = (...values: number[]) =>
  Array.from({ length: values.length / 2 }, (_, at) => values.slice(2 * at, 2 * at + 2));
const rectangle = (x0: number, y0: number, x1: number, y1: number) =>
  points(x0, y0, x1, y0, x1, y1, x0, y1);
const opening = (...ends: number[]) => ({ coords: points(...ends) });

/** An L with a pillar: the door at the end of one arm, the window at the end of the other. */
const home = {
  room: {
    exterior: points(0, 0, 8, 0, 8, 3, 3, 3, 3, 7, 0, 7),
    interiors: [rectangle(4.5, 1.3, 4.9, 1.7)],
  },
  door: [opening(8, 1, 8, 2)],
  window: [opening(0.7, 7, 2.3, 7)],
};
const plan = parseFloorPlan(home)!;

test("a plan of no sensible size isn't read, and an opening off the walls is dropped", () => {
  const withRoom = (exterior: unknown, interiors?: unknown) =>
    parseFloorPlan({ room: { exterior, interiors } });
  // In turn: narrower than 0.2 m, longer than 100 m, a corner that is no number, and 33 holes
  // where 32 are allowed.
  expect(withRoom(rectangle(0, 0, 0.15, 4))).toBeNull();
  expect(withRoom(rectangle(0, 0, 101, 4))).toBeNull();
  expect(withRoom(rectangle(0, 0, 4, Number.NaN))).toBeNull();
  expect(withRoom(rectangle(0, 0, 4, 4), Array(33).fill(rectangle(1, 1, 2, 2)))).toBeNull();
  // The first door has an end 0.2 m off the wall, beyond the allowed 0.12, and the second is only
  // 0.05 m wide. The last strays 0.1 m to either side and is kept.
  const door = [opening(7.8, 1, 8, 2), opening(8, 1, 8, 1.05), null, opening(7.9, 1, 8.1, 2)];
  expect(parseFloorPlan({ ...home, door })!.doors).toMatchObject([{ midpoint: [8, -1.5] }]);

  const grid = buildAnalysisGrid(withRoom(rectangle(0, 0, 6, 4))!, 0.025);
  // 6 / 40 gives the step of 0.15, and 4 / 0.15 = 26.67 rounds up to 27 rows.
  expect(grid).toMatchObject({ step: 0.15, nx: 40, nz: 27 });
  // Cell 79 ends the second row of 40, so it has no neighbour on the right.
  expect(grid.neighbours(79)).toEqual([39, 119, 78]);
});

const seed = Number(process.env.SEED) || 1;
test(`a segment is clear exactly when its points are (seed ${seed})`, () => {
  const random = createRandom(seed);
  const somewhere = (): Point => [9 * random() - 0.5, 0.5 - 8 * random()];
  for (let trial = 0; trial < 400; trial++) {
    const [from, to] = [somewhere(), somewhere()];
    const along = Array.from({ length: 501 }, (_, at) => between(from, to, at / 500));
    const walkable = (gap: number) => along.every((point) => isWalkablePoint(plan, point, gap));
    // The gaps differ because samples can miss the closest spot. Even a 12 m segment has samples
    // 0.024 m apart, so one lies within 0.012 m of that spot, less than the 0.02 m of slack.
    if (isClearSegment(plan, from, to, 0.24)) expect(walkable(0.24)).toBe(true);
    else expect(walkable(0.26)).toBe(false);
  }
});

test("one walks round the L to the largest zone and branches off to the others, clear of the walls", () => {
  const zones = [
    { polygon: rectangle(4, 0, 6, 2) },
    { polygon: "nonsense" },
    { region_exterior: rectangle(0, 4, 3, 7) },
  ];
  // The unreadable zone is skipped. The last one, with 9 m² against 4, becomes the main
  // destination.
  const { traces, targets, source } = analyseFlow(plan, zones);
  expect(traces.map(({ role }) => role)).toEqual(["primary", "secondary"]);
  expect(distance(source!, [7.68, -1.5])).toBeLessThan(0.15);
  expect(distance(targets[0], [1.5, -5.5])).toBeLessThan(0.15);
  for (const [at, { points: line }] of traces.entries()) {
    expect(distance(line.at(-1)!, targets[at])).toBeLessThan(1e-9);
    expect(line.filter((point) => !isWalkablePoint(plan, point, 0.2399))).toEqual([]);
  }
  // This zone lies in the notch of the L, outside the outline.
  expect(analyseFlow(plan, [{ polygon: rectangle(5, 5, 6, 6) }]).reason).toBe("没有可达的目的区域");
});

test("without zones one walks to the window, and strolls through a wide room's open side", () => {
  const room = { exterior: rectangle(0, 0, 7, 5) };
  const wide = parseFloorPlan({
    room,
    door: [opening(0, 1, 0, 2)],
    window: [opening(7, 1, 7, 2)],
  })!;
  const { traces, targets } = analyseFlow(wide);
  expect(distance(targets[0], [6.5, -1.5])).toBeLessThan(0.15);
  // The direct way stays near y = −1.5, so only the loop gets this deep into the room.
  expect(Math.min(...traces[1].points.map(([, y]) => y))).toBeLessThan(-3);
});

test("air runs from the window to the door", () => {
  const { traces, reason } = analyseAir(plan);
  expect(reason).toBe("");
  const arrived = traces.filter(
    ({ points: line }) => distanceToSegment(line.at(-1)!, spanOf(plan.doors[0])) < 0.3,
  );
  // One window gives at most 16 seeds at three heights, 48 traces; more than half must arrive.
  expect(arrived.length).toBeGreaterThan(24);
  expect(traces.every(({ points: [start] }) => start[1] < -6.5)).toBe(true);
});

test("it is busiest at the door, less so at the window, and still in the far corner", () => {
  const { field } = analyseActivity(plan);
  const grid = buildAnalysisGrid(plan, 0.025);
  const at = (point: Point) => field!.values[nearestCell(grid, point)];
  expect([at([8, -1.5]), at([1.5, -7])]).toEqual([1, 0.66]);
  expect(at([0, 0])).toBeLessThan(0.001);
  expect(field!.indices.every((cell) => grid.valid[cell])).toBe(true);
});

// Each change replaces a whole key of the home. The 0.4 m wide room leaves no point 0.24 m from
// both walls, a window in the door's place gives one cell for both ends, and the last hole seals
// off the door's arm.
test.each([
  [analyseFlow, { door: [] }, "户型未提供有效入口"],
  [analyseFlow, { room: { exterior: rectangle(7.6, 0, 8, 3) } }, "入口附近没有可用通行网格"],
  [analyseActivity, { door: [] }, "户型未提供有效入口"],
  [analyseAir, { window: [] }, "需要有效的窗与入口才能推演气流"],
  [analyseAir, { window: home.door }, "窗与入口之间没有连通区域"],
  [
    analyseAir,
    { room: { ...home.room, interiors: [rectangle(4, 0, 5, 3)] } },
    "窗与入口之间没有连通区域",
  ],
])("analysis %# says why it can't run", (analyse, change, reason) => {
  expect(analyse(parseFloorPlan({ ...home, ...change })!)).toMatchObject({ reason, traces: [] });
});
