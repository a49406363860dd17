import { CylinderGeometry, Group, Mesh, MeshBasicMaterial, PlaneGeometry, Vector3 } from "three";
import { mergeGeometries } from "three/examples/jsm/utils/BufferGeometryUtils.js";
import { expect, test } from "vitest";
import { box } from "../testing/box-room.ts";
import { findScreenFace } from "./screen-face.ts";

/** Glass is baked in many small triangles. */
function glass(width: number, height: number, z: number) {
  const mesh = new Mesh(new PlaneGeometry(width, height, 9, 7), new MeshBasicMaterial());
  mesh.position.set(0, 0.4, z);
  return mesh;
}

function merged(...parts: Mesh[]) {
  for (const part of parts) part.updateMatrix();
  return new Mesh(mergeGeometries(parts.map((part) => part.geometry.applyMatrix4(part.matrix))));
}

const board = () => box([0.7, 0.4, 0.03], [0, 0.4, 0]);
const foot = () => box([0.3, 0.02, 0.2], [0, 0.01, 0.05]);
/** Nearly as large as what it frames. */
const bezel = () =>
  merged(
    ...[-0.39, 0.39].map((x) => box([0.1, 0.6, 0.03], [x, 0.4, 0])),
    ...[0.15, 0.65].map((y) => box([0.68, 0.1, 0.03], [0, y, 0])),
  );
/** Bent around the one who sits before it. */
const curved = () =>
  new Mesh(new CylinderGeometry(0.8, 0.8, 0.4, 24, 1, true, -0.45, 0.9), new MeshBasicMaterial());

test.each<[string, () => Mesh[], [width: number, height: number] | undefined]>([
  ["sunk into its frame", () => [bezel(), glass(0.68, 0.4, 0.01), foot()], [0.68, 0.4]],
  [
    "a millimetre before it",
    () => [merged(board(), glass(0.64, 0.36, 0.016), foot())],
    [0.64, 0.36],
  ],
  ["the whole of a plain board", () => [board(), foot()], [0.7, 0.4]],
  ["curved", () => [curved(), foot()], undefined],
])("a screen that is %s", (_, parts, size) => {
  const meshes = parts();
  const device = new Group().add(...meshes);
  // It stands turned in the room, and leans back.
  device.rotation.set(-0.2, 0.7, 0, "YXZ");
  device.position.set(1, 0.7, -2);
  device.updateMatrixWorld(true);
  const face = findScreenFace(meshes, new Vector3(Math.sin(0.7), 0, Math.cos(0.7)));
  expect(face && [face.width, face.height]).toEqual(size?.map((side) => expect.closeTo(side, 4)));
  if (!face) return;
  const normal = new Vector3(0, 0, 1).transformDirection(device.matrixWorld);
  expect(normal.distanceTo(new Vector3(...face.normal))).toBeCloseTo(0, 4);
  const centre = device.worldToLocal(new Vector3(...face.center));
  expect([centre.x, centre.y]).toEqual([expect.closeTo(0, 4), expect.closeTo(0.4, 4)]);
});
