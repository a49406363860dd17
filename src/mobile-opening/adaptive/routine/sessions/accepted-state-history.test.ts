import { expect, test } from "vitest";
import { createAcceptedStateHistory, type HistoryTypes } from "./accepted-state-history.ts";

/** A history whose checkpoints are its samples; `held` is what it has not released. */
function historyAt(times: number[], { limit = 512, releases = true } = {}) {
  const held = new Set<unknown>();
  const history = createAcceptedStateHistory<HistoryTypes>({
    sessionId: "one",
    limit,
    capture: (checkpoint) => ({ status: "ready", checkpoint: held.add(checkpoint) && checkpoint }),
    release: (checkpoint) => held.delete(checkpoint) && releases,
  });
  for (const time of times) history.record(`at ${time}`, { progress: time, time });
  return { history, held };
}

test.each([
  [{}, [0.2, 0]],
  [{ includeLatest: true }, [0.5, 0.2, 0]],
  [{ includeLatest: true, timed: true, dt: 0.1 }, [0.5, "holding", "holding", 0.2, "holding", 0]],
])("runs back with %o, and releases each state once it is shown", (options, expected) => {
  const { history, held } = historyAt([0, 0.2, 0.2, 0.5]);
  const shown = [];
  for (let next = history.next(options); next.status !== "done"; next = history.next(options)) {
    if (next.status === "blocked") throw new Error(next.reason);
    shown.push(next.status === "ready" ? next.frame.time : next.status);
    if (next.status !== "ready") continue;
    expect(history.advance("another")).toMatchObject({ status: "blocked" });
    history.advance(next.frame.checkpoint);
    expect(held).not.toContain(next.frame.checkpoint);
  }
  expect(shown).toEqual(expected);
  expect(held.size).toBe(0);
});

test.each([
  ["recovery-history-not-monotone", [0.5, 0.4]],
  ["recovery-history-progress-invalid", [0.5, 1.1]],
  ["recovery-history-budget-exhausted", [0.1, 0.2, 0.3]],
])("%s is final, and disposal still releases what was kept", (reason, times) => {
  const { history, held } = historyAt(times, { limit: 2 });
  const refusal = { status: "blocked", reason };
  expect(history.record("later", { progress: 1, time: 1 })).toEqual(refusal);
  expect(history.next()).toEqual(refusal);
  expect(history.dispose()).toEqual(refusal);
  expect(held.size).toBe(0);
});

test("a state that can't be released fails the history", () => {
  const { history } = historyAt([0, 1], { releases: false });
  history.next();
  expect(history.advance("at 0")).toMatchObject({ reason: "recovery-state-release-failed" });
  expect(history.canReplay).toBe(false);
});
