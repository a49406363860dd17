/*
 * Pins down the day's routine by minute, then how it varies by cycle. Each expectation runs with
 * furniture and without, or names its room, and compares short labels.
 */
import { expect, it } from "vitest";
import { ambientRoutine, type RoutineAnchors, routineAt } from "./day-schedule.ts";

const furnished = { bed: "bed", work: "desk", relax: "sofa", plant: "palm" };
/**
 * Gives "sleep@bed" for an activity with an anchor and the bare id for one without.
 */
const told = ({ id, anchor }: ReturnType<typeof routineAt>) => (anchor ? `${id}@${anchor}` : id);

// The rows probe both sides of each boundary, such as 419.99 and 420. Minutes outside the day
// count as night, and NaN yields "stretch".
it.each([
  [[-5, 419.99, 1320, 2000], "sleep@bed", "tired"],
  [[420, 629, Number.NaN], "stretch", "stretch"],
  [[630, 959], "read@desk", "read"],
  [[960, 1079], "plant@palm", "stroll"],
  [[1080, 1259], "relax@sofa", "stroll"],
  [[1260, 1319], "tired", "tired"],
])("spends the minutes %j with %s, or without furniture with %s", (times, withAll, withNone) => {
  for (const minutes of times) {
    expect([routineAt(minutes, furnished), routineAt(minutes)].map(told)).toEqual([
      withAll,
      withNone,
    ]);
  }
});

// Cycle 4 repeats cycle 0, so variations come round after four; sleep never varies.
it.each<[number, RoutineAnchors<string>, string]>([
  [700, {}, "read stretch stroll idle read"],
  [500, furnished, "stretch read@desk plant@palm relax@sofa stretch"],
  [1300, furnished, "tired relax@sofa idle stretch tired"],
  [0, furnished, "sleep@bed sleep@bed sleep@bed sleep@bed sleep@bed"],
])("varies minute %d in %j for whoever watches", (minutes, room, cycles) => {
  const base = routineAt(minutes, room);
  expect([0, 1, 2, 3, 4].map((cycle) => told(ambientRoutine(base, room, cycle))).join(" ")).toBe(
    cycles,
  );
});
