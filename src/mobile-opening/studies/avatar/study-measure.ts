/*
 * Times a render callback frame by frame and condenses the timings into medians and 95th
 * percentiles. Each round waits for a frame, checks that the run still counts, and only then
 * renders. The early rounds warm up and leave no samples. The renderer's counters are read once,
 * after the loop.
 */
import type { WebGLRenderer } from "three";
import { displayError } from "../../../localization/display-errors.ts";
import type { RenderMode } from "./study-context.ts";

export interface StudyMeasurement {
  mode: RenderMode;
  samples: number;
  /** What the page's thread spent on a frame. */
  cpuSubmitMedianMs: number;
  cpuSubmitP95Ms: number;
  /** From one frame to the next. */
  rafMedianMs: number;
  rafP95Ms: number;
  drawCalls: number;
  triangles: number;
  geometries: number;
  textures: number;
}

export interface MeasuredScene {
  info: Pick<WebGLRenderer["info"], "render" | "memory">;
  render(): void;
  /** False once something has overtaken this measurement. */
  isCurrent(): boolean;
  nextFrame?(): Promise<number>;
  now?(): number;
}

const WARM_UP_FRAMES = 24;
const SAMPLES = 120;

/** By nearest rank, to a hundredth. */
function rank(values: number[], share: number): number {
  // The typed array sorts by number, where a plain array would sort as text, and copying leaves
  // the caller's list in its order.
  const sorted = Float64Array.from(values).sort();
  // With 120 values, a share of 0.5 takes index 59 and 0.95 takes index 113.
  return Math.round(sorted[Math.ceil(sorted.length * share) - 1] * 100) / 100;
}

export async function measureFrames(
  mode: RenderMode,
  {
    info,
    render,
    isCurrent,
    nextFrame = () => new Promise(requestAnimationFrame),
    now = () => performance.now(),
  }: MeasuredScene,
): Promise<StudyMeasurement> {
  const costs: number[] = [];
  const intervals: number[] = [];
  let previous = 0;
  for (let frame = 0; frame < WARM_UP_FRAMES + SAMPLES; frame += 1) {
    const stamp = await nextFrame();
    // Checked after the wait, because that is when something else can take over. The promise
    // rejects and no partial figures come out.
    if (!isCurrent()) throw displayError("测量已中断");
    const began = now();
    render();
    if (frame >= WARM_UP_FRAMES) {
      costs.push(now() - began);
      intervals.push(stamp - previous);
    }
    // Kept up to date during warm-up too, so that the first recorded interval starts from a real
    // frame and not from 0.
    previous = stamp;
  }
  return {
    mode,
    samples: costs.length,
    cpuSubmitMedianMs: rank(costs, 0.5),
    cpuSubmitP95Ms: rank(costs, 0.95),
    rafMedianMs: rank(intervals, 0.5),
    rafP95Ms: rank(intervals, 0.95),
    drawCalls: info.render.calls,
    triangles: info.render.triangles,
    geometries: info.memory.geometries,
    textures: info.memory.textures,
  };
}
