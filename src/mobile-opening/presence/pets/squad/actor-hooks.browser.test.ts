import {
  BoxGeometry,
  DataTexture,
  Mesh,
  MeshStandardMaterial,
  PerspectiveCamera,
  Scene,
  WebGLRenderer,
} from "three";
import { expect, onTestFinished, test } from "vitest";
import type { PresenceContext } from "../../presence-context.ts";
import type { Controller, PetLoad } from "../controller.ts";
import { prepareCandidate } from "./actor-hooks.ts";

test.each([
  ["comes when the cover goes", { presencePreparing: false }, "ready"],
  ["is given up when the room goes", { loadGeneration: 2 }, "AbortError"],
])("a pet that is warmed under the cover %s", async (_, change, end) => {
  const renderer = new WebGLRenderer();
  onTestFinished(() => renderer.dispose());
  const [scene, camera] = [new Scene(), new PerspectiveCamera()];
  const live = { presencePreparing: true, loadGeneration: 1 };
  const context = {
    root: new Scene(),
    scene,
    camera,
    renderer,
    renderCovered: () => live.presencePreparing,
    renderFrame: () => renderer.render(scene, camera),
  } as unknown as PresenceContext;
  const pets = {
    options: { getContext: () => ({ ...context, ...live }) },
    coveredWarmups: new Map(),
  } as unknown as Controller;
  const load = { context, key: "cat", current: () => live.loadGeneration === 1 } as PetLoad;
  const map = new DataTexture(new Uint8Array(4), 1, 1);
  map.needsUpdate = true;
  map.onUpdate = () => Object.assign(live, change);
  const model = new Mesh(new BoxGeometry(), new MeshStandardMaterial({ map }));

  const owner = { signal: new AbortController().signal, current: () => true };
  const prepared = prepareCandidate(pets, load, model, owner);
  expect(pets.coveredWarmups.size).toBe(1);
  const ended = await prepared.then(
    () => "ready",
    ({ name }) => name,
  );
  expect([ended, model.parent, pets.coveredWarmups.size]).toEqual([end, null, 0]);
  expect(renderer.info.programs?.length).toBe(end === "ready" ? 1 : 0);
});
