/**
 * The least that can show a baked room: its model with one light's pictures, in the home's size and
 * from its angle. It knows the addresses, checks nothing, and keeps nothing.
 */
import {
  Box3,
  type Mesh,
  type MeshBasicMaterial,
  PerspectiveCamera,
  Scene,
  Sphere,
  SRGBColorSpace,
  TextureLoader,
  WebGLRenderer,
} from "three";
import { MeshoptDecoder } from "three/addons/libs/meshopt_decoder.module.js";
import { GLTFLoader } from "three/addons/loaders/GLTFLoader.js";
import { cameraBasis } from "../src/mobile-opening/home/view/room-framing.ts";
import { openingPixelRatio } from "../src/mobile-opening/presence/opening-pixel-ratio.ts";

async function openRoom(): Promise<void> {
  const root = new URLSearchParams(location.search).get("root");
  const loader = new GLTFLoader().setMeshoptDecoder(MeshoptDecoder);
  const { scene: room } = await loader.loadAsync(`${root}scene.glb`);

  const pictures = new Map<string, MeshBasicMaterial[]>();
  room.traverse((node) => {
    const material = (node as Mesh).material as MeshBasicMaterial | undefined;
    const atlas = material?.name.match(/^atlas_\d+/)?.[0];
    if (atlas) pictures.set(atlas, [...(pictures.get(atlas) ?? []), material!]);
  });
  const loads = [...pictures].map(async ([atlas, materials]) => {
    const texture = await new TextureLoader().loadAsync(`${root}day_open_off_${atlas}.webp`);
    texture.flipY = false;
    texture.colorSpace = SRGBColorSpace;
    for (const material of materials) material.map = texture;
  });
  await Promise.all(loads);

  const renderer = new WebGLRenderer({ antialias: true, alpha: true });
  renderer.setDrawingBufferSize(
    innerWidth,
    innerHeight,
    openingPixelRatio(innerWidth, innerHeight),
  );
  renderer.domElement.style.cssText = "display: block; width: 100vw; height: 100vh";
  document.body.append(renderer.domElement);

  const { center, radius } = new Box3().setFromObject(room).getBoundingSphere(new Sphere());
  const camera = new PerspectiveCamera(36, innerWidth / innerHeight, 0.1, 100);
  const scene = new Scene().add(room);
  let yaw = 0.72;

  /** Turns the room a little and draws it. */
  const turn = () => {
    yaw += 0.09;
    const { direction } = cameraBasis({ yaw, pitch: 0.66 });
    camera.position.copy(center).addScaledVector(direction, radius * 6.5);
    camera.lookAt(center);
    renderer.render(scene, camera);
  };

  turn();
  Object.assign(window, { turn });
  document.body.dataset.loadState = "ready";
}

void openRoom();
