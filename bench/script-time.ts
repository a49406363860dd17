/** How long a page's scripts take, apart from its pixels. */
import type { Page } from "playwright";

/** Only scripts are measured, and a machine without a GPU would spend its cores on the pixels. */
export const paintNothing = (page: Page) =>
  page.evaluateHandle(() => {
    const gl = document.querySelector("canvas")!.getContext("webgl2")!;
    gl.enable(gl.RASTERIZER_DISCARD);
    return gl;
  });

/** Takes the page's frames over. What it answers plays some, thirty a second, and times each. */
export async function takeFrames(page: Page) {
  const clock = await (await paintNothing(page)).evaluateHandle((gl) => {
    const waiting: FrameRequestCallback[] = [];
    window.requestAnimationFrame = (callback) => waiting.push(callback);
    return { gl, waiting, now: 0 };
  });
  await page.waitForTimeout(2000);
  return (count: number) =>
    clock.evaluate(async (own, length) => {
      own.now ||= performance.now();
      const { gl, waiting } = own;
      const times: number[] = [];
      for (let frame = 0; frame < length; frame++) {
        own.now += 34;
        await new Promise<void>((resolve) => {
          // Traces tell of this function by its name.
          setTimeout(function playedFrame() {
            const begun = performance.now();
            for (const callback of waiting.splice(0)) callback(own.now);
            times.push(performance.now() - begun);
            resolve();
          });
        });
        // Each frame is complete on the GPU before the next begins. No visitor's page waits for that,
        // so the wait is no part of the frame's task.
        await new Promise<void>((resolve) => {
          setTimeout(() => {
            gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4));
            resolve();
          });
        });
      }
      return times;
    }, count);
}

/** Lets frames be played without their triangles, which a machine without a GPU takes long over. */
export async function undrawn(page: Page, play: () => Promise<unknown>): Promise<void> {
  const draw = await page.evaluateHandle(() => {
    const { drawElements } = WebGL2RenderingContext.prototype;
    WebGL2RenderingContext.prototype.drawElements = () => {};
    return drawElements;
  });
  await play();
  await draw.evaluate((drawElements) => {
    WebGL2RenderingContext.prototype.drawElements = drawElements;
  });
}

/** Without the slowest quarter, which has met the machine's other work. */
export function usualMs(times: number[]): number {
  const usual = times.sort((a, b) => a - b).slice(0, times.length * 0.75);
  return usual.reduce((sum, ms) => sum + ms) / usual.length;
}
