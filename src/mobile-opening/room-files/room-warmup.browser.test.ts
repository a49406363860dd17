import {
  BoxGeometry,
  DataTexture,
  Group,
  Mesh,
  MeshBasicMaterial,
  PerspectiveCamera,
  Scene,
  Texture,
  WebGLRenderer,
  WebGLRenderTarget,
} from "three";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { releaseRoomTextures, warmRoom, yieldRoomTask } from "./room-warmup.ts";

let renderer: WebGLRenderer;
beforeEach(() => {
  renderer = new WebGLRenderer();
});
afterEach(() => renderer.dispose());

function texture(owned = false): Texture {
  const result = new DataTexture(new Uint8Array([9, 9, 9, 255]), 1, 1);
  result.needsUpdate = true;
  if (owned) result.userData.bakedSource = {};
  return result;
}

/** A room with a cut-away wall behind the camera and a pane of glass, below a group of its own. */
function createRoom() {
  const [wall, glass] = [{ map: texture(true) }, { map: texture(), transparent: true }].map(
    (look) => new Mesh(new BoxGeometry(), new MeshBasicMaterial(look)),
  );
  wall.position.z = 9;
  wall.visible = false;
  glass.frustumCulled = false;
  const model = new Group().add(wall, glass);
  return { model, wall, glass, parent: new Group().add(model) };
}

const scene = new Scene();
const camera = new PerspectiveCamera();

const COMPLETION_STATUS_KHR = 0x91b1;

/** Takes over what the driver says about parallel compilation; "absent" leaves the extension out. */
function answerCompletion(answer: unknown) {
  const gl = renderer.getContext();
  const driver = WebGL2RenderingContext.prototype;
  const extension = answer === "absent" ? null : { COMPLETION_STATUS_KHR };
  gl.getExtension = ((name: "OCULUS_multiview") =>
    String(name) === "KHR_parallel_shader_compile"
      ? extension
      : driver.getExtension.call(gl, name)) as typeof gl.getExtension;
  gl.getProgramParameter = (program, name) =>
    name === COMPLETION_STATUS_KHR ? answer : driver.getProgramParameter.call(gl, program, name);
}

test("each material of a room is compiled once, and then draws without an upload, and the room is as it was", async () => {
  const { model, wall, glass, parent } = createRoom();
  const stages: string[] = [];
  const report = await warmRoom(renderer, scene, model, camera, undefined, (stage) =>
    stages.push(stage),
  );
  expect(stages).toEqual([
    "compile-upload",
    "upload-textures",
    "upload",
    "compile-display",
    "ready",
  ]);
  expect(report).toMatchObject({ objects: 3, textureCount: 1 });
  expect([wall.visible, wall.frustumCulled, glass.frustumCulled]).toEqual([false, true, false]);
  expect([model.parent, scene.children]).toEqual([parent, []]);

  const { geometries, textures } = renderer.info.memory;
  const programs = renderer.info.programs!.length;
  expect(programs).toBe(2);
  wall.visible = true;
  wall.frustumCulled = false;
  renderer.render(new Scene().add(model), camera);
  expect(renderer.info.memory).toEqual({ geometries, textures });
  expect(renderer.info.programs).toHaveLength(programs);

  model.removeFromParent();
  await warmRoom(renderer, scene, model, camera);
  expect(model.parent).toBeNull();
});

test("without parallel compilation nothing is observed", async () => {
  answerCompletion("absent");
  const report = await warmRoom(renderer, scene, createRoom().model, camera);
  expect(report).toMatchObject({ parallelSupported: false, programStages: [], parallelPolls: 0 });
});

test("shaders that don't finish hold the room back for a bounded time", async () => {
  answerCompletion(false);
  const options = { parallelWaitMs: 20 };
  const { model } = createRoom();
  const report = await warmRoom(
    renderer,
    scene,
    model,
    camera,
    undefined,
    undefined,
    undefined,
    options,
  );
  const [upload, display] = report.programStages;
  expect(report.parallelTimedOut).toBe(true);
  expect(upload).toMatchObject({
    phase: "compile-upload",
    scope: "compiled-materials",
    timedOut: true,
  });
  expect(display).toMatchObject({ phase: "compile-display", polls: 1, timedOut: true });
  expect(upload!.programs[0]).toMatchObject({ id: expect.any(String), firstComplete: false });
});

test("an invalid program is never drawn with", async () => {
  answerCompletion(true);
  const { model, wall, parent } = createRoom();
  const render = vi.spyOn(renderer, "render");
  const spoil = (stage: string) => stage === "upload" && answerCompletion(null);
  const warmed = warmRoom(renderer, scene, model, camera, undefined, spoil);
  await expect(warmed).rejects.toThrow("房间预热程序已失效");
  expect(render).not.toHaveBeenCalled();
  expect([wall.visible, model.parent]).toEqual([false, parent]);
});

test("a lost GPU context or an abort ends the warm-up", async () => {
  const own = new WebGLRenderTarget(8, 8);
  renderer.setRenderTarget(own);
  const load = new AbortController();
  const leave = (stage: string) => stage === "upload" && load.abort(new Error("Next room"));
  const left = warmRoom(renderer, scene, createRoom().model, camera, load.signal, leave);
  await expect(left).rejects.toThrow("Next room");
  expect(renderer.getRenderTarget()).toBe(own);

  const lose = (stage: string) => stage === "upload-textures" && renderer.forceContextLoss();
  const lost = warmRoom(renderer, scene, createRoom().model, camera, undefined, lose);
  await expect(lost).rejects.toThrow("房间图形上下文已失效");
  await expect(yieldRoomTask(AbortSignal.abort(new Error("gone")))).rejects.toThrow("gone");
});

test("released textures close their images once, and leave those still in use", async () => {
  const pixel = new ImageData(1, 1);
  const [shared, kept] = [await createImageBitmap(pixel), await createImageBitmap(pixel)];
  const close = vi.spyOn(shared, "close");
  const disposed = vi.fn();
  const textures = [new Texture(shared), new Texture(shared), new Texture(kept)];
  for (const one of textures) one.addEventListener("dispose", disposed);
  releaseRoomTextures([...textures, textures[0]!], new Set([kept]));
  releaseRoomTextures(textures, new Set([kept]));
  expect([close.mock.calls.length, disposed.mock.calls.length, kept.width]).toEqual([1, 6, 1]);
});
