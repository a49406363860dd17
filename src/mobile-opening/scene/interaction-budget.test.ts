import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createInteractionBudget } from "./interaction-budget.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a wait ends when the view has been left alone long enough", async () => {
  const budget = createInteractionBudget();
  const quiet = vi.fn();
  budget.begin(1);
  void budget.wait().then(quiet);
  await vi.advanceTimersByTimeAsync(1000);
  expect(budget.active()).toBe(true);
  budget.end(2);
  budget.end(1);
  await vi.advanceTimersByTimeAsync(179);
  expect(budget.active()).toBe(true);
  expect(quiet).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(81);
  expect(budget.active()).toBe(false);
  expect(quiet).toHaveBeenCalledOnce();
  expect(vi.getTimerCount()).toBe(0);
});

test("an aborted wait fails at once with the signal's reason and leaves no timer", async () => {
  const budget = createInteractionBudget();
  const abort = new AbortController();
  budget.touch();
  const wait = budget.wait(abort.signal);
  await vi.advanceTimersByTimeAsync(10);
  abort.abort("room left");
  await expect(wait).rejects.toBe("room left");
  expect(vi.getTimerCount()).toBe(0);
  const late = expect(budget.wait(abort.signal)).rejects.toBe("room left");
  await vi.advanceTimersByTimeAsync(0);
  await late;
  budget.reset();
  expect(budget.active()).toBe(false);
});
