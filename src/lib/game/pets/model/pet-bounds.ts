/** What a camera and a finger need to know of a live pet. */
import { Box3, type Mesh, type Object3D, type Raycaster, Vector3 } from "three";
import { bodyRays } from "../../character/body-rays.ts";
import { isCharacterMesh, isCharacterSkinnedMesh, nodesOf } from "../../character/character-rig.ts";
import { finitePetPoint } from "../ground/ground-step.ts";
import { bonesOf, refreshWorld } from "./root-tracks.ts";

/** In world space. */
export interface PetFocusFrame {
  bounds: Box3;
  /** Those of the model's own box, then the head. */
  corners: Vector3[];
  head: Vector3 | null;
  forward: Vector3;
  position: Vector3;
  height: number;
}

const HEAD = /(?:^|[._ :])head(?:_?\d+)?$/i;

function boxOf(mesh: Mesh): Box3 {
  if (isCharacterSkinnedMesh(mesh)) {
    if (!mesh.boundingBox) mesh.computeBoundingBox();
    return mesh.boundingBox!;
  }
  if (!mesh.geometry.boundingBox) mesh.geometry.computeBoundingBox();
  return mesh.geometry.boundingBox!;
}

function cornersOf({ min, max }: Box3): Vector3[] {
  return [min.x, max.x].flatMap((x) =>
    [min.y, max.y].flatMap((y) => [min.z, max.z].map((z) => new Vector3(x, y, z))),
  );
}

/** Holds for the pose in which the model was measured. Later only the head follows the animation. */
export function createPetFocusFrame(root: Object3D): () => PetFocusFrame | null {
  refreshWorld(root);
  const headBone = bonesOf(root).find(({ name }) => HEAD.test(name));
  const toLocal = root.matrixWorld.clone().invert();
  const box = new Box3();
  for (const mesh of nodesOf(root).filter(isCharacterMesh)) {
    if (mesh.visible)
      box.union(boxOf(mesh).clone().applyMatrix4(mesh.matrixWorld).applyMatrix4(toLocal));
  }
  return () => {
    refreshWorld(root);
    const bounds = box.clone().applyMatrix4(root.matrixWorld);
    if (bounds.isEmpty() || ![bounds.min, bounds.max].every(finitePetPoint)) return null;
    const corners = cornersOf(box).map((corner) => corner.applyMatrix4(root.matrixWorld));
    const headPlace = headBone?.getWorldPosition(new Vector3());
    const head = headPlace && finitePetPoint(headPlace) ? headPlace : null;
    if (head) {
      bounds.expandByPoint(head);
      corners.push(head);
    }
    const forward = root.getWorldDirection(new Vector3()).setY(0).normalize();
    const position = root.getWorldPosition(new Vector3());
    return { bounds, corners, head, forward, position, height: bounds.max.y - bounds.min.y };
  };
}

/** No ear or tail lies further than this from the box around the joints; metres. */
const AROUND_JOINTS = 0.3;

const posed = new WeakMap<Object3D, ReturnType<typeof bodyRays>>();

/**
 * The distance to the nearest hit on the model in its present pose. A finger's tap asks with many rays at
 * once: they share the pose, which holds until the tap has been answered.
 */
export function hitPet(root: Object3D, raycaster: Raycaster): number | null {
  let meet = posed.get(root);
  if (!meet) {
    posed.set(root, (meet = bodyRays(root, AROUND_JOINTS)));
    queueMicrotask(() => posed.delete(root));
  }
  return meet(raycaster)[0]?.distance ?? null;
}
