/** A spinning planet, on frames that the bench drives. */
import type { SphereRoom } from "../src/mobile-opening/plaza/sphere/sphere-types.ts";
import { createStyleSphere } from "../src/mobile-opening/plaza/sphere/style-sphere.ts";

/** The covers of as many rooms as the planet has. */
type Covers = readonly string[];

declare global {
  var planetBench: {
    open(covers: Covers): Promise<void>;
    spin(frames: number): void;
  };
}

const host = document.body;
const waiting: FrameRequestCallback[] = [];
let turn = () => {};
let now = 0;

async function planet(covers: Covers) {
  const sphere = createStyleSphere({ host, getImageUrl: ({ id }) => covers[Number(id)] });
  sphere.setRooms(covers.map((_, at) => ({ id: String(at), title: "Room" }) as SphereRoom));
  sphere.setVisible(true);
  while (sphere.status.pendingCount > 0) await new Promise((later) => setTimeout(later, 50));
  if (sphere.status.failedCount > 0) throw new Error("The planet lacks covers");
  const canvas = host.querySelector("canvas")!;
  let clientX = 0;
  canvas.dispatchEvent(new PointerEvent("pointerdown", { clientX }));
  return () => canvas.dispatchEvent(new PointerEvent("pointermove", { clientX: (clientX += 8) }));
}

globalThis.planetBench = {
  async open(covers) {
    window.requestAnimationFrame = (callback) => waiting.push(callback);
    turn = await planet(covers);
    now = performance.now();
  },
  /** Frames follow each other at once, and each is complete on the GPU before the next begins. */
  spin(frames) {
    const gl = host.querySelector("canvas")!.getContext("webgl2")!;
    for (let frame = 0; frame < frames; frame++) {
      turn();
      now += 20;
      for (const callback of waiting.splice(0)) callback(now);
      gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4));
    }
  },
};
