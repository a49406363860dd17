import type { PresenceStatus } from "./status.ts";

const FRAMES_PER_REPORT = 60;

const p95 = (samples: number[]) =>
  samples.sort((a, b) => a - b)[Math.floor((samples.length - 1) * 0.95)] ?? 0;

/** What the resident's frames cost and how evenly they come; all in milliseconds. */
export function createFrameStatistics(status: PresenceStatus) {
  const intervals: number[] = [];
  const costs: number[] = [];
  let frames = 0;
  let drawCost = 0;
  let previousAt = 0;
  let reportedAt = 0;

  function report(now: number, frameMs: number) {
    status.set("presenceFrames", frames);
    status.set("presenceIntervalP95Ms", p95(intervals).toFixed(1));
    status.set("presenceCpuP95Ms", p95(costs).toFixed(1));
    status.set("presenceDrawMs", drawCost.toFixed(1));
    status.set("presenceFrameMs", frameMs.toFixed(1));
    if (reportedAt)
      status.set("presenceFps", ((1000 * FRAMES_PER_REPORT) / (now - reportedAt)).toFixed(1));
    intervals.length = costs.length = 0;
    reportedAt = now;
  }

  return {
    /** True when this frame was due for a report. */
    count(now: number, frameMs: number, drawMs: number): boolean {
      drawCost = 0.85 * drawCost + 0.15 * drawMs;
      costs.push(frameMs);
      if (previousAt) intervals.push(now - previousAt);
      previousAt = now;
      const due = ++frames % FRAMES_PER_REPORT === 0;
      if (due) report(now, frameMs);
      return due;
    },
    rest() {
      intervals.length = costs.length = previousAt = reportedAt = 0;
    },
  };
}

export type FrameStatistics = ReturnType<typeof createFrameStatistics>;
