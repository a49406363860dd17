/*
 * Checks the texture estimate, the windowed draw metrics and the size of a suspended drawing
 * buffer. The metrics run on a hand-driven clock and a changeable cadence mode, and their results
 * are read back from the viewport's dataset, the page event and the overlay. Only the drawing
 * buffer test creates a real WebGL renderer.
 */
import { Texture, WebGLRenderer } from "three";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { onPageEvent } from "../../lib/page-events.ts";
import { createDrawingBufferOwner } from "./drawing-buffer-owner.ts";
import { createOpeningRenderMetrics, roomTextureBytes } from "./render-metrics.ts";

function texture(image: unknown, options: Partial<Texture> = {}) {
  return Object.assign(new Texture(image as HTMLImageElement), {
    generateMipmaps: false,
    ...options,
  });
}

// The shared image is 10 × 20 × 4 = 800 bytes and counts once for `cpu`. On the GPU the plain
// texture adds 800 and the mipmapped one 1066.67, its repeat nothing. The evicted texture still
// gives a count and the edge of 30, but no bytes.
test("room textures count an image once, their GPU storage each, and nothing that isn't there", () => {
  const image = { width: 10, height: 20 };
  const evicted = texture(null, {
    userData: { bakedSource: { width: 30, height: 1, cpuBytes: 0, gpuResident: false } },
  });
  const mipmapped = texture(image, { generateMipmaps: true });
  const textures = [texture(image), mipmapped, mipmapped, evicted, texture(null)];
  expect(roomTextureBytes(textures)).toEqual({
    ...{ count: 3, maxEdge: 30, cpu: 800 },
    gpu: Math.ceil(800 + (800 * 4) / 3),
  });
});

describe("render metrics", () => {
  const viewport = document.createElement("div");
  const renderer = {
    info: { render: { calls: 7, triangles: 1234 }, memory: { textures: 5 } },
  } as never;
  let clock: number;
  let mode: { active: boolean; targetFps: number };
  let metrics: ReturnType<typeof createOpeningRenderMetrics>;
  const report = () => JSON.parse(viewport.dataset.renderMetrics ?? "null");

  beforeEach(() => {
    clock = 10_000;
    mode = { active: true, targetFps: 60 };
    metrics = createOpeningRenderMetrics(viewport, { now: () => clock, cadence: () => mode });
  });

  // Each draw takes up the whole interval, so `interval` is both its CPU time and the gap between
  // two ends.
  function draw(count: number, interval: number) {
    for (let frame = 0; frame < count; frame += 1) {
      const began = metrics.begin();
      clock += interval;
      metrics.end(renderer, began);
    }
  }

  test("tell the rate of a moving view once in two seconds", () => {
    const heard = vi.fn();
    const stop = onPageEvent("marquil:render-cadence", heard);
    // The first draw reports at once, without an interval. The next 118 last 1970.6 ms, just short
    // of a window, and the 60 ms one closes it: 119 intervals in 2030.6 ms give 58.6 fps.
    draw(1, 4);
    expect(report()).toMatchObject({ active: false, fps: 0, cpuMs: 4, calls: 7, textures: 5 });
    draw(118, 16.7);
    draw(1, 60);
    expect(report()).toMatchObject({ active: true, fps: 58.6, p95Ms: 16.7, longFrames: 1 });
    expect(heard.mock.lastCall![0]).toEqual({
      ...{ fps: 58.6, p95Ms: 16.7, targetFps: 60, source: "opening", active: true },
    });
    expect(heard).toHaveBeenCalledTimes(2);
    stop();
    metrics.reset();
    expect(report()).toBeNull();
  });

  test("tell of the first draw at once, also on a page that has only just opened", () => {
    // Both times are below the two-second window, so a last report assumed at time 0 would hold
    // the first draw back.
    for (clock of [300, 600]) {
      draw(1, 4);
      expect(report()).toMatchObject({ active: false, cpuMs: 4 });
      metrics.reset();
    }
  });

  test("show their figures on the page only when its address asks for it", () => {
    expect(document.querySelector("output")).toBeNull();
    const address = location.href;
    history.replaceState(null, "", "?performance=1");
    // The query is read on creation only, so the address can be restored straight afterwards.
    metrics = createOpeningRenderMetrics(viewport, { now: () => clock });
    history.replaceState(null, "", address);
    viewport.dataset.presenceDecodedBytes = "3000000";
    draw(1, 4);
    const overlay = document.querySelector("output")!;
    expect(overlay.textContent.split("\n")).toEqual([
      "WebGL —（按需） fps · P95 0 ms",
      "CPU 4 ms · 7 draws",
      "1k triangles · 5 textures",
      "房间贴图估算 0 MiB",
      "人偶估算 3 MiB",
    ]);
    metrics.reset();
    expect(overlay.checkVisibility()).toBe(false);
    overlay.remove();
  });

  test("take few or idle draws for no rate, and start afresh with another target", () => {
    draw(1, 1);
    // Lasts 2090 ms, but 11 intervals are one too few for a rate.
    draw(11, 190);
    expect(report()).toMatchObject({ active: false, fps: 0, p95Ms: 190, longFrames: 11 });
    draw(50, 20);
    mode = { active: true, targetFps: 30 };
    // The first draw at the new target discards the 50 intervals before it and only starts the
    // timing. The window closes on the 31st, with 30 intervals in 990 ms, or 30.3 fps.
    draw(34, 33);
    expect(report()).toMatchObject({ active: true, targetFps: 30, fps: 30.3, worstMs: 33 });
    mode = { active: false, targetFps: 30 };
    draw(100, 20);
    expect(report()).toMatchObject({ active: false, worstMs: 0 });
  });
});

test("a suspended drawing buffer is one pixel, and stays so until it is resized", () => {
  const renderer = new WebGLRenderer();
  const owner = createDrawingBufferOwner(() => renderer);
  renderer.setDrawingBufferSize(390, 844, 2);
  // 390 × 844 at pixel ratio 2 is 780 × 1688, at 4 bytes a pixel.
  expect(owner.diagnostics).toMatchObject({
    width: 780,
    height: 1688,
    colorBytesEstimate: 5266560,
  });
  owner.suspend();
  owner.resume();
  expect(owner.diagnostics).toEqual({
    ...{ suspended: false, width: 1, height: 1, colorBytesEstimate: 4 },
  });
  renderer.dispose();
  expect(createDrawingBufferOwner(() => null).diagnostics.width).toBe(0);
});
