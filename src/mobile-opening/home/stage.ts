import {
  DirectionalLight,
  HemisphereLight,
  LoadingManager,
  PerspectiveCamera,
  Scene,
  WebGLRenderer,
} from "three";
import { GLTFLoader, type GLTFParser } from "three/addons/loaders/GLTFLoader.js";
import { transportUrl } from "../../distribution/deployment-config.ts";
import { meshoptDecoder } from "../../lib/meshopt-decoder.ts";
import { createPause } from "../../lib/yielding.ts";
import type { Stage } from "./home.ts";

/** Vertical field of view of the home camera, degrees. */
export const HOME_FOV = 36;

/** The canvas is transparent: the page's colour of the hour shows behind the room. */
const openContext = () => new WebGLRenderer({ antialias: true, alpha: true });

/** A GPU that has just come back to itself refuses the first context, and grants the next. */
function askTwice(): WebGLRenderer {
  try {
    return openContext();
  } catch {
    return openContext();
  }
}

function createRenderer(): WebGLRenderer {
  const renderer = askTwice();
  renderer.setPixelRatio(Math.min(devicePixelRatio, 2));
  renderer.setClearColor(0x000000, 0);
  // Asking a program for its errors waits until it is compiled.
  renderer.debug.checkShaderErrors = import.meta.env.DEV;
  return renderer;
}

/** The lights reach only what stands in a room: the room itself is baked and unlit. */
function createLitScene(): Scene {
  const scene = new Scene();
  const sun = new DirectionalLight(0xffffff, 3);
  sun.position.set(3, 8, 5);
  scene.add(new HemisphereLight(0xffffff, 0xc6b89c, 2.5), sun);
  return scene;
}

/** Builds a room's meshes a few at a time: all at once would keep a phone for 0.1 s. */
function meshesInSlices(parser: GLTFParser) {
  const pause = createPause();
  let turn = Promise.resolve();
  return {
    name: "MARQUIL_mesh_slices",
    loadMesh(index: number) {
      turn = turn.then(pause);
      return turn.then(() => parser.loadMesh(index));
    },
  };
}

function createModelLoader(): GLTFLoader {
  const manager = new LoadingManager();
  manager.setURLModifier((url) => (/^(blob|data):/.test(url) ? url : transportUrl(url)));
  return new GLTFLoader(manager).setMeshoptDecoder(meshoptDecoder).register(meshesInSlices);
}

/** Fills the stage in the order of dependence; a failure leaves the rest undefined. */
export function createStage(stage: Stage, viewport: HTMLElement): void {
  stage.renderer = createRenderer();
  // Shown with the first room: until then the browser need not compose an empty picture.
  stage.renderer.domElement.hidden = true;
  viewport.append(stage.renderer.domElement);
  stage.scene = createLitScene();
  stage.camera = new PerspectiveCamera(HOME_FOV, 1, 0.01, 200);
  stage.loader = createModelLoader();
}
