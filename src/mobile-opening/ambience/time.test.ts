import { expect, test, vi } from "vitest";
import { createSceneClock, currentSceneTime, sceneTime } from "./scene-clock.ts";
import { createTimeSnap } from "./time-snap.ts";

test("the slider sticks to a stop and lets go a little further out", () => {
  const snap = createTimeSnap();
  const positions = [0.95, 0.96, 1.06, 1.07, 1.05, 1.04, "0.94", 0.93, -3, 2.5, "x"];
  expect(positions.map(snap.move)).toEqual([0.95, 1, 1, 1.07, 1.05, 1, 1, 0.93, 0, 2, 0]);
  snap.move(1);
  snap.reset();
  expect(snap.move(1.05)).toBe(1.05);
});

test("the rooms' light follows the time in China", () => {
  const at = (utc: string) => currentSceneTime(Date.parse(`2026-06-01T${utc}Z`));
  expect(at("04:00")).toEqual({ position: 0, minutes: 720, time: "12:00" });
  expect(at("10:30")).toMatchObject({ position: 1, time: "18:30" });
  expect(at("16:00")).toEqual({ position: 2, minutes: 0, time: "00:00" });
  expect(at("22:30").position).toBe(1);
  expect([0, 1, 2, 1.5].map((position) => sceneTime(position).time)).toEqual([
    "12:00",
    "18:30",
    "22:00",
    "20:15",
  ]);
});

test("the clock ticks at full minutes, but only while it is live and seen", () => {
  vi.useFakeTimers({ now: Date.parse("2026-06-01T04:00:30Z") });
  try {
    let visible = true;
    const told: string[] = [];
    const clock = createSceneClock({
      isVisible: () => visible,
      onChange: ({ mode, time }) => told.push(`${mode} ${time}`),
    });
    clock.resume();
    vi.advanceTimersByTime(30_000);
    clock.preview(2);
    vi.advanceTimersByTime(600_000);
    expect(told).toEqual(["live 12:00", "live 12:01", "preview 22:00"]);
    visible = false;
    clock.resume();
    visible = true;
    clock.wake();
    clock.dispose();
    vi.advanceTimersByTime(600_000);
    expect(told.slice(3)).toEqual(["live 12:11"]);
  } finally {
    vi.useRealTimers();
  }
});
