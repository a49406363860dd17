/** A spinning planet, or the least that can stand in for one, on frames that the bench drives. */
import {
  Mesh,
  MeshBasicMaterial,
  PerspectiveCamera,
  Scene,
  SphereGeometry,
  SRGBColorSpace,
  TextureLoader,
  WebGLRenderer,
} from "three";
import { sphereFraming } from "../src/mobile-opening/plaza/sphere/sphere-framing.ts";
import { sphereRadiusForCount } from "../src/mobile-opening/plaza/sphere/sphere-sample.ts";
import type { SphereRoom } from "../src/mobile-opening/plaza/sphere/sphere-types.ts";
import { createStyleSphere } from "../src/mobile-opening/plaza/sphere/style-sphere.ts";

/** The covers of as many rooms as the planet has. */
type Covers = readonly string[];

declare global {
  var planetBench: {
    open(kind: "planet" | "bare", covers: Covers): Promise<void>;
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

async function bare(covers: Covers) {
  const { clientWidth: width, clientHeight: height } = host;
  const renderer = new WebGLRenderer({ antialias: true, alpha: true });
  renderer.setPixelRatio(Math.min(devicePixelRatio, 2));
  renderer.setSize(width, height);
  host.append(renderer.domElement);
  const map = await new TextureLoader().loadAsync(covers[0]);
  map.colorSpace = SRGBColorSpace;
  const globe = new Mesh(new SphereGeometry(1, 64, 32), new MeshBasicMaterial({ map }));
  const scene = new Scene().add(globe);
  const camera = new PerspectiveCamera(34, width / height, 0.1, 100);
  const { radius } = sphereFraming(width, height, sphereRadiusForCount(covers.length));
  camera.position.z = Math.hypot(1, (camera.projectionMatrix.elements[5] * height) / 2 / radius);
  return () => {
    globe.rotation.y += 0.048;
    requestAnimationFrame(() => renderer.render(scene, camera));
  };
}

globalThis.planetBench = {
  async open(kind, covers) {
    window.requestAnimationFrame = (callback) => waiting.push(callback);
    turn = await { planet, bare }[kind](covers);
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
