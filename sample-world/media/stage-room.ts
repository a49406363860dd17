/*
 * Loads a room whose light is already in its textures, and draws it from a given view at a given
 * time of day. Loading gives all meshes of an atlas one shared material, so drawing sets the light
 * through a few uniforms. The module's single camera is placed anew for each drawing, and the
 * walls between it and the room are then hidden by its position, so that order matters.
 */
import * as THREE from "three";
import { GLTFLoader } from "three/addons/loaders/GLTFLoader.js";
import { axes, DISTANCE, FIELD_OF_VIEW } from "./lens.ts";
import type { Pane } from "./stage.ts";

/** A room of the sample world with its three lights, cut open towards the camera. */
export interface StageRoom {
  root: THREE.Object3D;
  bounds: THREE.Box3;
  /** One for each atlas, with its maps by lighting state. */
  materials: { material: THREE.ShaderMaterial; maps: THREE.Texture[] }[];
  cutaway: Cutaway;
}

/**
 * Corners of the floor plan as x and -z, counter-clockwise, and for each named wall node the edge
 * it stands on. Edge i runs from corner i to the next, the last one back to corner 0.
 */
interface Cutaway {
  polygon: [number, number][];
  nodeEdges: Record<string, number>;
}

/**
 * The order of `states` is the scale of a pane's `light`: its whole numbers are indices into this
 * list.
 */
interface Manifest {
  states: string[];
  atlases: string[];
  cutaway: Cutaway;
}

const VERTEX = `
  varying vec2 place;
  void main() {
    place = uv;
    gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
  }`;
/** Mixes two lights as light mixes, not as its codes do. */
const FRAGMENT = `
  uniform sampler2D from, to;
  uniform float mixture;
  varying vec2 place;
  vec3 light(vec3 c) {
    return mix(c / 12.92, pow((c + 0.055) / 1.055, vec3(2.4)), step(0.04045, c));
  }
  vec3 code(vec3 c) {
    return mix(c * 12.92, 1.055 * pow(c, vec3(1.0 / 2.4)) - 0.055, step(0.0031308, c));
  }
  void main() {
    vec3 mixed = mix(light(texture2D(from, place).rgb), light(texture2D(to, place).rgb), mixture);
    gl_FragColor = vec4(code(mixed), 1.0);
  }`;

const camera = new THREE.PerspectiveCamera(FIELD_OF_VIEW, 1, 1, 200);

export async function loadRoom(folder: string): Promise<StageRoom> {
  const [model, answer] = await Promise.all([
    new GLTFLoader().loadAsync(`${folder}scene.glb`),
    fetch(`${folder}manifest.json`),
  ]);
  const { atlases, states, cutaway }: Manifest = await answer.json();
  const root = model.scene;
  const byAtlas = new Map<string, StageRoom["materials"][number]>();
  for (const atlas of atlases) {
    const maps = await Promise.all(
      states.map((state) => loadAtlas(`${folder}${state}_${atlas}.webp`)),
    );
    const uniforms = { from: { value: null }, to: { value: null }, mixture: { value: 0 } };
    const shaders = { vertexShader: VERTEX, fragmentShader: FRAGMENT };
    byAtlas.set(atlas, { material: new THREE.ShaderMaterial({ ...shaders, uniforms }), maps });
  }
  // Each mesh must name an atlas of the manifest in its `atlas_key`; an unknown one makes loading
  // fail here.
  root.traverse((node) => {
    if (node instanceof THREE.Mesh) node.material = byAtlas.get(node.userData.atlas_key)!.material;
  });
  const bounds = new THREE.Box3().setFromObject(root);
  return { root, bounds, materials: [...byAtlas.values()], cutaway };
}

async function loadAtlas(address: string): Promise<THREE.Texture> {
  const map = await new THREE.TextureLoader().loadAsync(address);
  // glTF counts texture coordinates from the top, while three.js flips images by default. The
  // colour space stays unset because the fragment shader decodes sRGB itself.
  map.flipY = false;
  map.anisotropy = 8;
  return map;
}

/** Draws what of the room falls into a picture of this size. */
export function renderRoom(
  renderer: THREE.WebGLRenderer,
  room: StageRoom,
  { view, light, x, y, size }: Pane,
  width: number,
  height: number,
): void {
  // Light 1.25 mixes maps 1 and 2 with a share of 0.25; a whole number takes the same map twice.
  // It must lie between 0 and the last state's index.
  for (const { material, maps } of room.materials) {
    material.uniforms.from!.value = maps[Math.floor(light)];
    material.uniforms.to!.value = maps[Math.ceil(light)];
    material.uniforms.mixture!.value = light % 1;
  }
  const target = new THREE.Vector3(...view.target);
  camera.position.copy(target).addScaledVector(new THREE.Vector3(...axes(view)[2]), DISTANCE);
  camera.lookAt(target);
  // The full view is the lens's square, and the picture is a window onto it. With size 800 and x =
  // 300 the offset is 100, so the square's middle, 400, lands at 300.
  camera.setViewOffset(size, size, size / 2 - x, size / 2 - y, width, height);
  hideNearWalls(room);
  const scene = new THREE.Scene();
  scene.add(room.root);
  renderer.render(scene, camera);
}

function hideNearWalls({ root, cutaway: { polygon, nodeEdges } }: StageRoom): void {
  const [eyeX, eyeY] = [camera.position.x, -camera.position.z];
  root.traverse((node) => {
    const edge = nodeEdges[node.name];
    if (edge === undefined) return;
    const [ax, ay] = polygon[edge]!;
    const [bx, by] = polygon[(edge + 1) % polygon.length]!;
    // Positive when the eye is on the outer side of the edge. For an edge from (0, 0) to (4, 0),
    // an eye at (2, -5) gives 20 and hides the wall; at (2, 5) it gives -20. Visibility is set
    // both ways, so walls return when the view changes.
    const side = (by - ay) * (eyeX - (ax + bx) / 2) - (bx - ax) * (eyeY - (ay + by) / 2);
    node.visible = side <= 0;
  });
}
