import { expect, onTestFinished, test, vi } from "vitest";
import { sendPageEvent } from "../lib/page-events.ts";
import { createGlassLevelSampler, installGlassLevel } from "./glass-level.ts";

const slow = { fps: 40, p95Ms: 30 };
const fast = { fps: 59, p95Ms: 15 };

test.each([
  ["a middling report", { fps: 56, p95Ms: 17 }, 2],
  ["a fast report", fast, 2],
  ["an idle renderer", { ...slow, active: false }, 3],
  ["an odd target", { ...slow, targetFps: 45 }, 3],
  ["another renderer", { ...slow, source: "other" }, 3],
])("%s starts the count of slow time anew", (_, interruption, reportsNeeded) => {
  const sampler = createGlassLevelSampler("full");
  let at = 0;
  const report = (cadence: typeof slow) => sampler.sample({ ...cadence, at: (at += 2000) });
  const levels = [slow, slow, interruption, slow, slow, slow].map(report);
  expect(levels.indexOf("light")).toBe(2 + reportsNeeded);
});

test("slow frames make the page's glass light, and twenty good seconds full again", () => {
  let now = 0;
  const clock = vi.spyOn(performance, "now").mockImplementation(() => now);
  onTestFinished(() => clock.mockRestore());
  const { dataset } = document.documentElement;
  const after = (seconds: number, cadence: typeof slow) => {
    for (let half = 0; half < 2 * seconds; half++) {
      sendPageEvent("marquil:render-cadence", cadence);
      now += 500;
    }
    return dataset.zulGlass;
  };
  const dispose = installGlassLevel(document, window, { adaptive: true });
  installGlassLevel(document, window)();
  expect(dataset.zulGlass).toBe("full");
  expect([after(3, slow), after(1, slow)]).toEqual(["full", "light"]);
  expect([after(19, fast), after(1, fast)]).toEqual(["light", "full"]);
  dispose();
  expect(after(5, slow)).toBeUndefined();
});
