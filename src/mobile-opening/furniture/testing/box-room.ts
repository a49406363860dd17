/** A small room of boxes, for tests of the camera and of what stands on it. */
import {
  Box3,
  BoxGeometry,
  Group,
  Mesh,
  MeshBasicMaterial,
  PerspectiveCamera,
  Vector3,
} from "three";
import type { Triple } from "../../../lib/numbers.ts";
import { collectFurniture } from "../../room-model/room-furniture.ts";
import { plainBounds } from "../world/furniture-target.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";

export function box(size: Triple, at: Triple, name = ""): Mesh {
  const mesh = new Mesh(new BoxGeometry(...size), new MeshBasicMaterial());
  mesh.position.set(...at);
  mesh.name = name;
  mesh.updateMatrixWorld();
  return mesh;
}

export function cameraAt(eye: Triple, target: Triple, aspect = 1) {
  const camera = new PerspectiveCamera(45, aspect, 0.03, 50);
  camera.position.set(...eye);
  camera.lookAt(...target);
  camera.updateMatrixWorld();
  return camera;
}

/** A floor of 8 by 8 m, and in its middle the piece of furniture 1: a cube of 0.6 m, a metre up. */
export function boxRoom() {
  const piece = box([0.6, 0.6, 0.6], [0, 1, 0], "piece");
  piece.userData.sourceInstance = 1;
  const root = new Group().add(box([8, 0.1, 8], [0, -0.05, 0], "floor"), piece);
  const bounds = new Box3(new Vector3(-4, -0.1, -4), new Vector3(4, 3, 4));
  const metadata = {
    roomKey: undefined,
    shareId: "room",
    modelUrl: undefined,
    modelSha256: "a".repeat(64),
  };
  const world: FurnitureWorld = {
    ...{ root, model: root, geometryRoot: root, inspectActions: [] },
    metadata: { ...metadata, bounds: plainBounds(bounds) },
    storyObjects: [{ sourceInstance: 1, instanceId: "object_1" }],
    furniture: collectFurniture(root, []),
  };
  return { root, bounds, piece, world };
}
