import { Group, type Object3D } from "three";
import { expect, test } from "vitest";
import { skinnedMeshes } from "../character/character-rig.ts";
import { cloneCharacterModel } from "../character/clone-character-model.ts";
import { foreignRig } from "../character/test-rig.ts";
import { prepareCharacterNeutralBounds } from "./character-neutral-bounds.ts";

/** On a clock on which every reading takes a tenth of a millisecond. */
function prepare(scene: Object3D, duringYield: (abort: AbortController) => void = () => {}) {
  const abort = new AbortController();
  let readings = 0;
  return prepareCharacterNeutralBounds(scene, {
    signal: abort.signal,
    maxMs: 10,
    now: () => readings++ / 10,
    yieldControl: async () => duringYield(abort),
  });
}

test("short slices give the boxes that skinning all at once does", async () => {
  const [sliced, whole] = [foreignRig().scene, foreignRig().scene];
  const report = await prepare(sliced);
  for (const mesh of skinnedMeshes(whole)) mesh.computeBoundingBox();
  const boxes = (scene: Object3D) => skinnedMeshes(scene).map((mesh) => mesh.boundingBox);
  expect(boxes(sliced)).toEqual(boxes(whole));
  // A frame skins each vertex of a mesh that it finds without one.
  expect(skinnedMeshes(cloneCharacterModel(sliced)).every((mesh) => mesh.boundingSphere)).toBe(
    true,
  );
  expect(report).toMatchObject({ meshes: 4, vertices: 216 });
  expect(report.yielded).toBeGreaterThan(4);
  expect(report.maximumContinuousCpuMs).toBeLessThan(3);
  expect(await prepare(sliced)).toMatchObject({ meshes: 0, chunks: 0, yielded: 0 });
});

test("however many meshes share a skeleton, each check reads it once", async () => {
  const { scene } = foreignRig();
  const unused = skinnedMeshes(scene)[0].skeleton.boneInverses.at(-1)!;
  const { elements } = unused;
  let reads = 0;
  Object.defineProperty(unused, "elements", {
    get() {
      reads += 1;
      return elements;
    },
  });
  const { chunks } = await prepare(scene);
  // Before and after each slice, and at both ends.
  expect(reads).toBe(2 * chunks + 2);
});

test.each<[string, (scene: Object3D, abort: AbortController) => unknown, string]>([
  [
    "a turned bone",
    (scene) => scene.getObjectByName("mixamorigHead")!.rotateX(1),
    "changed during",
  ],
  [
    "new vertices",
    (scene) => (skinnedMeshes(scene)[3].geometry.attributes.position.needsUpdate = true),
    "changed during",
  ],
  [
    "another bind pose",
    (scene) => skinnedMeshes(scene)[3].skeleton.boneInverses[0].makeScale(2, 2, 2),
    "changed during",
  ],
  ["a parent", (scene) => new Group().add(scene), "changed during"],
  ["an abort", (_, abort) => abort.abort(new Error("its reason")), "its reason"],
])("%s during a yield ends the work and leaves no box", async (_, disturb, message) => {
  const { scene } = foreignRig();
  await expect(prepare(scene, (abort) => disturb(scene, abort))).rejects.toThrow(message);
  expect(skinnedMeshes(scene).some((mesh) => mesh.boundingBox)).toBe(false);
});
