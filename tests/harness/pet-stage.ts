/** Runs in a bare page: a sample room without its baked light, and one pet on a driven clock. */
import {
  AmbientLight,
  Box3,
  Color,
  DirectionalLight,
  Mesh,
  MeshLambertMaterial,
  type Object3D,
  ObjectLoader,
  PerspectiveCamera,
  Scene,
  Vector3,
  WebGLRenderer,
} from "three";
import { ILLUSTRATION_PRESET } from "../../src/lib/game/illustration/illustration-preset.ts";
import { configureIllustration } from "../../src/lib/game/illustration/illustration-style.ts";
import { createPets, type PetSnapshot } from "../../src/lib/game/pets/actor/pet-actor.ts";
import { yieldToTimers } from "../../src/lib/yielding.ts";
import { createSurfaceSupport } from "../../src/mobile-opening/geometry/presence-geometry-runtime.ts";

const [WIDTH, HEIGHT] = [300, 225];
const FRAME = 1 / 30;
const PATIENCE_MS = 90_000;

function createViewer(room: Object3D) {
  const material = new MeshLambertMaterial({ color: "#b9b4ab", flatShading: true });
  room.traverse((node) => node instanceof Mesh && Object.assign(node, { material }));
  const sun = new DirectionalLight();
  sun.position.set(1, 3, 2);
  const scene = new Scene().add(room, sun, new AmbientLight());
  scene.background = new Color("#dde");
  const renderer = new WebGLRenderer({ antialias: true });
  renderer.setSize(WIDTH, HEIGHT);
  const camera = new PerspectiveCamera(40, WIDTH / HEIGHT, 0.1, 20);

  /** Adds a picture to the page, and answers the mean brightness of its middle. */
  function photograph(subject: Vector3, from: Vector3): number {
    camera.position.addVectors(subject, from);
    camera.lookAt(subject);
    renderer.render(scene, camera);
    const canvas = Object.assign(document.createElement("canvas"), {
      width: WIDTH,
      height: HEIGHT,
    });
    const picture = document.body.appendChild(canvas).getContext("2d")!;
    picture.drawImage(renderer.domElement, 0, 0);
    const { data } = picture.getImageData(WIDTH / 2 - 3, HEIGHT / 2 - 3, 6, 6);
    return data.reduce((sum, value, at) => (at % 4 === 3 ? sum : sum + value), 0) / (36 * 3);
  }
  return { scene, renderer, photograph };
}

export async function openPetStage(roomJson: unknown) {
  configureIllustration(ILLUSTRATION_PRESET);
  const room = new ObjectLoader().parse(roomJson);
  const { scene, renderer, photograph } = createViewer(room);
  room.updateMatrixWorld(true);
  const objects = [{ id: "room", kind: "architecture" as const, nodes: [room], standable: true }];
  const support = createSurfaceSupport(objects, new Box3().setFromObject(room));
  /** The highest surface up to the pet's back, so that low furniture is in its way. */
  const ground = (x: number, z: number, y: number) => support.findSupport(x, z, y, 0.55, 0.06)?.y;
  const anchor = new Vector3();
  const pet = createPets(scene, ground, () => anchor, undefined, {
    nativeFootprintCalibration: true,
  });
  const viewFrom = new Vector3(-1.4, 0.65, 0.7);
  function look(): number {
    const [x, y, z] = pet.getState().position ?? anchor.toArray();
    return photograph(new Vector3(x, y + 0.22, z), viewFrom);
  }

  /** Runs frames until `isDone`, with a picture of every so many. Waits for packs cost no frames. */
  async function film(
    isDone: (state: PetSnapshot) => boolean,
    every: number,
  ): Promise<PetSnapshot> {
    const deadline = Date.now() + PATIENCE_MS;
    for (let frame = 1; !isDone(pet.getState()); ) {
      pet.update(FRAME, 0);
      if (pet.getState().clip !== "idle" && frame++ % every === 0) look();
      await yieldToTimers();
      if (Date.now() > deadline) throw new Error(`The pet is stuck in ${pet.getState().clip}`);
    }
    return pet.getState();
  }
  return { pet, anchor, ground, look, film, memory: renderer.info.memory, scene };
}

export type PetStage = Awaited<ReturnType<typeof openPetStage>>;

Object.assign(window, { openPetStage });
