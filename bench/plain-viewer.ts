/**
 * The least that can show a baked room: its model with one light's pictures, drawn once. It knows
 * the addresses, checks nothing, and keeps nothing.
 */
import {
  type Mesh,
  type MeshBasicMaterial,
  PerspectiveCamera,
  Scene,
  SRGBColorSpace,
  TextureLoader,
  WebGLRenderer,
} from "three";
import { MeshoptDecoder } from "three/addons/libs/meshopt_decoder.module.js";
import { GLTFLoader } from "three/addons/loaders/GLTFLoader.js";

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

const renderer = new WebGLRenderer({ antialias: true });
renderer.setSize(innerWidth, innerHeight);
document.body.append(renderer.domElement);
const camera = new PerspectiveCamera(40, innerWidth / innerHeight);
camera.position.set(8, 8, 8);
camera.lookAt(0, 0, 0);
renderer.render(new Scene().add(room), camera);
document.body.dataset.loadState = "ready";
