import type { Page } from "playwright";

/** Takes over the page's frames, and spares the GPU their work. Runs in the page. */
function takeFrames() {
  let waiting = new Map<number, FrameRequestCallback>();
  let [handles, now, pictures, nodes] = [1e6, performance.now(), 0, 0];
  window.requestAnimationFrame = (tick) => waiting.set(++handles, tick) && handles;
  window.cancelAnimationFrame = (handle) => void waiting.delete(handle);
  const gl = WebGL2RenderingContext.prototype;
  gl.drawElements = gl.uniformMatrix4fv = gl.bindVertexArray = () => {};
  gl.clear = () => void pictures++;
  const { createGain } = BaseAudioContext.prototype;
  BaseAudioContext.prototype.createGain = function () {
    nodes++;
    return createGain.call(this);
  };
  return (seconds: number, hertz: number) => {
    pictures = 0;
    performance.now = () => now;
    for (let frame = 0; frame < seconds * hertz; frame++) {
      const due = waiting;
      waiting = new Map();
      now += 1000 / hertz;
      for (const tick of due.values()) tick(now);
    }
    Reflect.deleteProperty(performance, "now");
    return { picturesASecond: pictures / seconds, audioNodes: nodes };
  };
}

/** From now on the page's frames come only when the result is called, and as fast as they can. */
export async function hurryFrames(page: Page) {
  const run = await page.evaluateHandle(takeFrames);
  return (seconds: number, hertz: number) =>
    run.evaluate((frames, [seconds, hertz]) => frames(seconds, hertz), [seconds, hertz]);
}
