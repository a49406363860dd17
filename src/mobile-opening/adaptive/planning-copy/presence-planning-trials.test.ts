import { expect, test } from "vitest";
import { finish } from "../../geometry/presence-geometry-runtime.ts";
import { createPlanningTrialScope } from "./presence-planning-trials.ts";

/** An actor whose whole state is two numbers. */
function openScope() {
  const body = { pose: 0, clock: 0, isOwned: true, clockRestores: true };
  const held = new Map<object, number>();
  const capture = (value: number) => {
    const token = {};
    held.set(token, value);
    return token;
  };
  const restore = (field: "pose" | "clock", token: object) => {
    body[field] = held.get(token)!;
    return field === "pose" || body.clockRestores;
  };
  const scope = createPlanningTrialScope({
    sandbox: {
      actor: { syncAppearance() {} },
      capturePlanningAnimationState: () => capture(body.clock),
      restorePlanningAnimationState: (token) => restore("clock", token),
      releasePlanningAnimationState: (token) => held.delete(token),
    },
    motion: {
      capturePlanningCheckpoint: () => capture(body.pose),
      restorePlanningCheckpoint: (token) => restore("pose", token),
      releasePlanningCheckpoint: (token) => held.delete(token),
    },
    current: () => body.isOwned,
  });
  const anchor = { cursor: 0 };
  const stateNow = () => [body.pose, body.clock, anchor.cursor];
  const cleanUps: number[][] = [];
  function* count() {
    try {
      for (let step = 0; step < 3; step++) {
        body.pose++;
        body.clock++;
        anchor.cursor++;
        yield { stage: "count" };
      }
      return stateNow();
    } finally {
      cleanUps.push(stateNow());
    }
  }
  const trial = () => scope.wrap(count, { ownedValues: [anchor] });
  return { body, held, stateNow, cleanUps, trial };
}

test("a trial keeps its own state across pauses, in which only the caller's is seen", () => {
  const { held, stateNow, trial } = openScope();
  const steps = trial();
  expect(steps.next().value).toMatchObject({ stage: "count", planningStateRestored: true });
  expect(stateNow()).toEqual([0, 0, 0]);
  expect(() => trial().next()).toThrow("planning-trial-scope-busy");
  expect(finish(steps)).toEqual([3, 3, 3]);
  expect([stateNow(), held.size]).toEqual([[0, 0, 0], 0]);
});

test.each(["cancelled", "owner-changed"])("one that is %s cleans up in its own state", (end) => {
  const { body, held, stateNow, cleanUps, trial } = openScope();
  const steps = trial();
  steps.next();
  steps.next();
  body.isOwned = end === "cancelled";
  if (body.isOwned) steps.return([]);
  else expect(() => steps.next()).toThrow("planning-trial-owner-changed");
  expect([cleanUps, stateNow(), held.size]).toEqual([[[2, 2, 2]], [0, 0, 0], 0]);
  body.isOwned = true;
  expect(finish(trial())).toEqual([3, 3, 3]);
});

test("a state that doesn't come back is an error, and still nothing stays held", () => {
  const { body, held, trial } = openScope();
  body.clockRestores = false;
  expect(() => trial().next()).toThrow("planning-trial-state-restore-failed");
  expect([body.pose, held.size]).toEqual([0, 0]);
});
