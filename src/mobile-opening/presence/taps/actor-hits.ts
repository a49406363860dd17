import {
  Box3,
  type Camera,
  type Object3D,
  type Raycaster,
  type SkinnedMesh,
  Sphere,
  Vector3,
} from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import type { TapPosition } from "../../scene/scene-gestures.ts";
import { capturePresenceReactionScope } from "../reaction-gate.ts";
import { firstVisiblePresenceHit, tapRay, type ViewRect } from "./tap-ray.ts";

export type PresenceActorHit<Pet> = {
  /** Holds while the hit is of the shown scene and its resident. */
  current(): boolean;
  /** Along the ray, in metres. */
  distance: number;
} & ({ kind: "human"; owner: Character } | { kind: "pet"; pet: Pet });

export interface ActorHitOptions<Pet> {
  getContext(): { root?: Object3D; scene?: Object3D; camera?: Camera; loadGeneration?: number };
  getRect(): ViewRect;
  getCharacter(): Character | null | undefined;
  getGeometryRoot?(): Object3D | null | undefined;
  pickPet?(ray: Raycaster, maxDistance: number): Pet | null | undefined;
  isActive?(): boolean;
}

/** Metres that a body may lie behind the cushion it sinks into. */
const SINKING = 0.025;

/** No hair, hat or hem lies further than this from the box around the joints; metres. */
const AROUND_JOINTS = 0.6;

/** Most taps pass far from the body, and are spared the posing of its skin. */
function passesNear({ ray }: Raycaster, actor: Object3D): boolean {
  const [joints, joint] = [new Box3(), new Vector3()];
  actor.traverse(({ type, matrixWorld }) => {
    if (type === "Bone") joints.expandByPoint(joint.setFromMatrixPosition(matrixWorld));
  });
  return joints.isEmpty() || ray.intersectsBox(joints.expandByScalar(AROUND_JOINTS));
}

/** Rays are first held against a skinned mesh's cached bounds, which are those of an earlier pose. */
function posedDistance(ray: Raycaster, actor: Object3D): number {
  actor.updateWorldMatrix(true, false);
  actor.updateMatrixWorld(true);
  if (!passesNear(ray, actor)) return Infinity;
  actor.traverse((node) => {
    const mesh = node as SkinnedMesh;
    if (!mesh.isSkinnedMesh) return;
    mesh.skeleton.update();
    mesh.computeBoundingBox();
    // From the box, which spares a second pass over all the vertices.
    mesh.boundingSphere = mesh.boundingBox!.getBoundingSphere(mesh.boundingSphere ?? new Sphere());
  });
  return firstVisiblePresenceHit(ray, actor)?.distance ?? Infinity;
}

/** Finds the resident or the pet under a tap, unless something of the room stands before it. */
export function createPresenceActorHitTest<Pet extends { distance?: number }>(
  options: ActorHitOptions<Pet>,
): (pointer: TapPosition) => PresenceActorHit<Pet> | null {
  const { getContext, getRect, getCharacter, isActive = () => true } = options;
  return (pointer) => {
    if (!isActive()) return null;
    const { root, camera } = getContext();
    const ray = root && camera && tapRay(pointer, camera, getRect());
    if (!ray) return null;
    const owner = getCharacter();
    const sameScene = capturePresenceReactionScope(getContext);
    const current = () => isActive() && sameScene() && getCharacter() === owner;
    const distance = owner ? posedDistance(ray, owner.root) : Infinity;
    const nearPet = options.pickPet?.(ray, distance);
    // The room's ray is the dearest, and a tap that meets nobody has the picker cast it anyway.
    if (!nearPet && distance === Infinity) return null;
    const surface = firstVisiblePresenceHit(ray, options.getGeometryRoot?.() ?? root);
    const toRoom = surface?.distance ?? Infinity;
    const pet = nearPet && toRoom < distance ? options.pickPet?.(ray, toRoom) : nearPet;
    if (!current()) return null;
    if (pet) return { kind: "pet", pet, current, distance: pet.distance ?? distance };
    if (!owner || distance === Infinity || distance > toRoom + SINKING) return null;
    return { kind: "human", owner, current, distance };
  };
}
