/*
 * Turns the timing of draws into a report about every two seconds, along with an estimate of the
 * memory that room textures take. A caller takes a time from `begin`, draws, and passes it to
 * `end`, which collects the frame interval and CPU time and publishes once the window is full. A
 * report goes to the viewport's dataset as JSON, to a page event and, if the page asked for it, to
 * an overlay.
 */
import type { Texture, WebGLRenderer } from "three";
import { MIB } from "../../lib/bytes.ts";
import { sendPageEvent } from "../../lib/page-events.ts";
import { setUiAttribute, ui } from "../../localization/ui-text.ts";
import type { BakedTextureSource } from "../room-files/atlas-residency.ts";

export interface RoomTextureEstimate {
  /** Textures with a size. */
  count: number;
  /** Longest edge in pixels. */
  maxEdge: number;
  /** Bytes of decoded pixels. */
  cpu: number;
  /** Bytes of GPU storage, mipmaps included. */
  gpu: number;
}

/** Whether the view is expected to animate now, and how fast. */
export interface RenderCadence {
  active: boolean;
  targetFps: number;
}

export interface RenderMetricsReport {
  scope: "render-completion-proxy-not-display-fps";
  active: boolean;
  targetFps: number;
  /**
   * Intervals of 50 ms or more. This, `worstMs` and `p95Ms` are filled in even when there are too
   * few intervals for a rate.
   */
  longFrames: number;
  worstMs: number;
  /**
   * 0 unless `active` is true.
   */
  fps: number;
  p95Ms: number;
  /**
   * Mean over all draws since the last report, idle ones included.
   */
  cpuMs: number;
  /**
   * Like the triangles and textures, read from the renderer at the reporting draw, not summed over
   * the window.
   */
  calls: number;
  triangles: number;
  textures: number;
  roomTextures: RoomTextureEstimate;
}

type MeteredRenderer = { info: Pick<WebGLRenderer["info"], "render" | "memory"> };

export interface OpeningRenderMetrics {
  /** The time to hand to `end`. */
  begin(): number;
  end(
    renderer: MeteredRenderer,
    began: number,
    textureSets?: Iterable<ReadonlyMap<string, Texture>>,
  ): void;
  reset(): void;
}

const WINDOW_MS = 2000;
const LONG_FRAME_MS = 50;
/**
 * A rate needs both minimums: 11 intervals of 190 ms last long enough but are too few, while 12 of
 * 16 ms are enough but last only 192 ms.
 */
const MIN_INTERVALS = 12;
const MIN_ACTIVE_MS = 900;

type SizedImage = {
  width?: number;
  naturalWidth?: number;
  height?: number;
  naturalHeight?: number;
};

/** Decoded pixels count once per image, GPU storage once per texture that has any. */
export function roomTextureBytes(textures: Iterable<Texture>): RoomTextureEstimate {
  const estimate = { count: 0, maxEdge: 0, cpu: 0, gpu: 0 };
  const images = new Set<unknown>();
  // The same texture may occur in several sets, and must not add its GPU storage twice.
  for (const texture of new Set(textures)) {
    const source = texture.userData.bakedSource as BakedTextureSource | undefined;
    // The baked source comes first because it still knows the size when the texture no longer
    // holds an image.
    const image = (source ?? texture.image) as SizedImage | null | undefined;
    const width = image?.width || image?.naturalWidth || 0;
    const height = image?.height || image?.naturalHeight || 0;
    if (!width || !height) continue;
    const bytes = width * height * 4;
    estimate.count += 1;
    estimate.maxEdge = Math.max(estimate.maxEdge, width, height);
    if (!images.has(image)) estimate.cpu += source ? source.cpuBytes : bytes;
    images.add(image);
    // Only an explicit `false` means evicted; a texture without a baked source counts as resident.
    if (source?.gpuResident !== false) {
      // Each mipmap level has a quarter of the pixels of the one before, and 1 + 1/4 + 1/16 + …
      // approaches 4/3.
      estimate.gpu += texture.generateMipmaps ? (bytes * 4) / 3 : bytes;
    }
  }
  estimate.cpu = Math.ceil(estimate.cpu);
  estimate.gpu = Math.ceil(estimate.gpu);
  return estimate;
}

function round(value: number, digits: number): number {
  return Number(value.toFixed(digits));
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

/**
 * `activeMs` is the sum of the intervals, not the time since the last report, so pauses don't
 * lower the rate. With 119 intervals the 95th percentile is the sorted entry at index 113; with
 * none, the figures are 0.
 */
function cadenceFigures(intervals: readonly number[], activeMs: number) {
  const sorted = [...intervals].sort((a, b) => a - b);
  const active = sorted.length >= MIN_INTERVALS && activeMs >= MIN_ACTIVE_MS;
  return {
    active,
    longFrames: sorted.filter((interval) => interval >= LONG_FRAME_MS).length,
    worstMs: sorted[sorted.length - 1] ?? 0,
    fps: active ? round((1000 * sorted.length) / activeMs, 1) : 0,
    p95Ms: round(sorted[Math.floor(sorted.length * 0.95)] ?? 0, 1),
  };
}

/** The diagnostic panel that the page query `performance=1` asks for. */
function createOverlay(viewport: HTMLElement) {
  // Without the query there is no overlay, and callers skip it with `overlay?.`.
  if (new URLSearchParams(location.search).get("performance") !== "1") return;
  const element = document.createElement("output");
  setUiAttribute(element, "aria-label", "渲染性能诊断");
  element.style.cssText =
    "position:fixed;top:0;left:0;z-index:2147483647;padding:6px 8px;pointer-events:none;" +
    "white-space:pre;font:11px/1.5 ui-monospace,monospace;color:#d7f7e0;background:#000b";
  element.hidden = true;
  document.body.append(element);
  return {
    hide() {
      element.hidden = true;
    },
    show({
      active,
      fps,
      p95Ms,
      cpuMs,
      calls,
      triangles,
      textures,
      roomTextures,
    }: RenderMetricsReport) {
      // Read from the viewport at each report; a missing attribute counts as 0.
      const presence = Number(viewport.dataset.presenceDecodedBytes ?? 0);
      element.textContent = [
        `WebGL ${active ? fps : ui("—（按需）")} fps · P95 ${p95Ms} ms`,
        `CPU ${cpuMs} ms · ${calls} draws`,
        `${Math.round(triangles / 1000)}k triangles · ${textures} textures`,
        `${ui("房间贴图估算")} ${Math.round((roomTextures.cpu + roomTextures.gpu) / MIB)} MiB`,
        `${ui("人偶估算")} ${Math.round(presence / MIB)} MiB`,
      ].join("\n");
      element.hidden = false;
    },
  };
}

/**
 * Measures the home's draws in windows of at least two seconds. Frame intervals count only while
 * the view is expected to animate, so that idle draws never pass for a frame rate. The figures say
 * when renders complete, not when the display shows them.
 */
export function createOpeningRenderMetrics(
  viewport: HTMLElement,
  {
    now = () => performance.now(),
    cadence = () => ({ active: false, targetFps: 60 }),
  }: { now?: () => number; cadence?: () => RenderCadence } = {},
): OpeningRenderMetrics {
  const overlay = createOverlay(viewport);
  let lastFrame: number | undefined;
  // Lets the first draw report at once, however early the clock stands.
  let lastReport = Number.NEGATIVE_INFINITY;
  let targetFps = 60;
  let intervals: number[] = [];
  let cpuSamples: number[] = [];

  function recordInterval(time: number) {
    const mode = cadence();
    // Intervals from before a pause or under another target would distort the rate, so they are
    // dropped and timing starts again. The comparison must come before `targetFps` is overwritten.
    if (!mode.active || mode.targetFps !== targetFps) {
      lastFrame = undefined;
      intervals = [];
    }
    targetFps = mode.targetFps;
    if (!mode.active) return;
    // The first draw after a restart has no predecessor and adds nothing, which keeps the idle gap
    // out of the figures.
    if (lastFrame !== undefined && time > lastFrame) intervals.push(time - lastFrame);
    lastFrame = time;
  }

  function publish(report: RenderMetricsReport) {
    const { fps, p95Ms, active } = report;
    viewport.dataset.renderMetrics = JSON.stringify(report);
    sendPageEvent("marquil:render-cadence", { fps, p95Ms, targetFps, source: "opening", active });
    overlay?.show(report);
  }

  return {
    begin: now,
    end(renderer, began, textureSets = []) {
      const time = now();
      recordInterval(time);
      // Pushed before the window check, so the mean below never divides by zero.
      cpuSamples.push(time - began);
      if (time - lastReport < WINDOW_MS) return;
      const { active, ...figures } = cadenceFigures(intervals, sum(intervals));
      const { render, memory } = renderer.info;
      publish({
        scope: "render-completion-proxy-not-display-fps",
        active,
        targetFps,
        ...figures,
        cpuMs: round(sum(cpuSamples) / cpuSamples.length, 2),
        calls: render.calls,
        triangles: render.triangles,
        textures: memory.textures,
        roomTextures: roomTextureBytes([...textureSets].flatMap((set) => [...set.values()])),
      });
      lastReport = time;
      // `lastFrame` stays, so the interval across the window's edge counts in the next window.
      intervals = [];
      cpuSamples = [];
    },
    // Also makes the next draw report at once. `targetFps` can stay, as each draw sets it from the
    // cadence.
    reset() {
      lastFrame = undefined;
      lastReport = Number.NEGATIVE_INFINITY;
      intervals = [];
      cpuSamples = [];
      delete viewport.dataset.renderMetrics;
      overlay?.hide();
    },
  };
}
