import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { abortableDelay } from "../../../lib/abort.ts";
import { prepareRoomReveal } from "./room-reveal.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a preparation within the cutoff reveals the room, a longer one is retired", async () => {
  const retire = vi.fn();
  const signals: AbortSignal[] = [];
  const prepareFor = (ms: number) =>
    prepareRoomReveal({
      current: () => true,
      retire,
      async prepare(signal) {
        signals.push(signal);
        await abortableDelay(ms, signal);
        return "actors";
      },
    });
  const quick = prepareFor(44_000);
  const slow = prepareFor(46_000);
  await vi.advanceTimersByTimeAsync(47_000);
  expect(await quick).toEqual({ status: "prepared", value: "actors" });
  expect(await slow).toEqual({ status: "degraded", reason: "timeout" });
  expect(retire.mock.calls).toEqual([["timeout"]]);
  expect(signals.map(({ aborted }) => aborted)).toEqual([false, true]);
});

test("a failed preparation degrades the room with its reason", async () => {
  const failWith = (error: unknown) =>
    prepareRoomReveal({ current: () => true, prepare: () => Promise.reject(error) });
  expect(await failWith(new Error("cast-unavailable"))).toMatchObject({
    reason: "cast-unavailable",
  });
  expect(await failWith(undefined)).toMatchObject({ reason: "preparation-failed" });
});

test("a lost owner gets a cancellation, never a result", async () => {
  let current = true;
  const owner = new AbortController();
  const retire = vi.fn();
  const replaced = prepareRoomReveal({
    current: () => current,
    retire,
    async prepare() {
      current = false;
    },
  });
  await expect(replaced).rejects.toMatchObject({ name: "AbortError" });

  const left = prepareRoomReveal({
    signal: owner.signal,
    current: () => true,
    retire,
    prepare: (signal) => abortableDelay(1000, signal),
  });
  const rejected = expect(left).rejects.toThrow("left");
  await vi.advanceTimersByTimeAsync(10);
  owner.abort(new Error("left"));
  await rejected;

  const prepare = vi.fn();
  const late = prepareRoomReveal({ signal: owner.signal, current: () => true, retire, prepare });
  await expect(late).rejects.toThrow("left");
  expect(prepare).not.toHaveBeenCalled();
  expect(retire).not.toHaveBeenCalled();
  expect(vi.getTimerCount()).toBe(0);
});
