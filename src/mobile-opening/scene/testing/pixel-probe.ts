import { type Camera, Color, OrthographicCamera, Scene, WebGLRenderer } from "three";

export type Pixel = [red: number, green: number, blue: number];

/** For tests: a small canvas with the home renderer's settings, drawn on demand and read back. */
export function createPixelProbe({ size = 32, antialias = false, background = 0x000000 } = {}) {
  const renderer = new WebGLRenderer({ antialias, alpha: true });
  renderer.setSize(size, size, false);
  const scene = new Scene();
  scene.background = new Color(background);
  /** Sees x and y from -1 to 1, from the front. */
  const camera = new OrthographicCamera(-1, 1, 1, -1, 0.1, 10);
  camera.position.z = 5;

  /** Draws and answers all pixels, rows from the bottom. */
  function draw(view: Camera = camera): Pixel[] {
    renderer.render(scene, view);
    const gl = renderer.getContext();
    const bytes = new Uint8Array(size * size * 4);
    gl.readPixels(0, 0, size, size, gl.RGBA, gl.UNSIGNED_BYTE, bytes);
    return Array.from({ length: size * size }, (_, at) => {
      const [red, green, blue] = bytes.subarray(at * 4, at * 4 + 3);
      return [red, green, blue];
    });
  }

  return {
    renderer,
    scene,
    camera,
    draw,
    /** Draws and answers the pixel in the middle. */
    centre: (view?: Camera) => draw(view)[(size / 2) * size + size / 2],
    dispose() {
      renderer.dispose();
      renderer.forceContextLoss();
    },
  };
}
