import { Box3, BoxGeometry, Group, Mesh, PerspectiveCamera } from "three";
import { expect, test } from "vitest";
import { openSamplePerson } from "../../../../sample-world/testing/sample-person.ts";
import type { LoadedCharacter } from "../../../lib/game/character-files/character-resources.ts";
import { modelMaterials } from "../../../scene-assets/model-materials.ts";
import { createStudyFigure } from "./study-figure.ts";
import { type MeasuredScene, measureFrames } from "./study-measure.ts";
import { placement } from "./study-placement.ts";

test("the person stands beside a table, on the camera's side, and nowhere on a covered floor", () => {
  const table = new Mesh(new BoxGeometry(1, 0.04, 1).translate(0, 0.7, 0));
  const room = new Group().add(new Mesh(new BoxGeometry(4, 0.1, 4).translate(0, -0.05, 0)), table);
  const bounds = new Box3().setFromObject(room);
  const camera = new PerspectiveCamera();
  camera.position.set(9, 4, 0);
  expect(placement(room, bounds, camera)!.toArray()).toEqual(
    [0.8, 0.006, 0].map((value) => expect.closeTo(value, 4)),
  );
  table.scale.set(4, 1, 4);
  expect(placement(room, bounds, camera)).toBeUndefined();
});

test("a measurement leaves out its warm-up, and stops when it is overtaken", async () => {
  let [frame, clock] = [0, 0];
  const scene: MeasuredScene = {
    info: { render: { calls: 3 }, memory: {} } as MeasuredScene["info"],
    nextFrame: async () => ++frame * 16,
    render: () => void (clock += frame <= 24 ? 1000 : frame - 24),
    now: () => clock,
    isCurrent: () => frame < 200,
  };
  expect(await measureFrames("lit", scene)).toMatchObject({
    samples: 120,
    cpuSubmitMedianMs: 60,
    cpuSubmitP95Ms: 114,
    rafP95Ms: 16,
    drawCalls: 3,
  });
  await expect(measureFrames("lit", scene)).rejects.toThrow("测量已中断");
});

test("all that is drawn of a local person takes the room's light", async () => {
  const { gltf, animations } = await openSamplePerson("dazoziva-casual");
  const { actor } = createStudyFigure({ gltf, animations } as LoadedCharacter);
  const unlit = [...modelMaterials(actor.model)].filter(
    (material) => !material.customProgramCacheKey().includes("presence-light"),
  );
  expect(unlit.map(({ name }) => name)).toEqual([]);
});
