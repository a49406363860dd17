import {
  Box3,
  BufferAttribute,
  BufferGeometry,
  type Camera,
  Mesh,
  type Object3D,
  type Raycaster,
  SkinnedMesh,
  Sphere,
  Vector3,
} from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import type { TapPosition } from "../../scene/input/scene-gestures.ts";
import { capturePresenceReactionScope } from "../reaction-gate.ts";
import {
  firstVisiblePresenceHit,
  isOpaqueHit,
  isShown,
  TAP_OPACITY,
  tapRay,
  type ViewRect,
} from "./tap-ray.ts";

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

/** The skin as it is posed now. A skinned mesh's own ray test poses each vertex once per triangle. */
function posedCopy(mesh: SkinnedMesh): Mesh {
  const { index, groups, drawRange, attributes } = mesh.geometry;
  const posed = new Float32Array(3 * attributes.position.count);
  const vertex = new Vector3();
  for (let at = 0; at < attributes.position.count; at += 1)
    mesh.getVertexPosition(at, vertex).toArray(posed, 3 * at);
  const geometry = Object.assign(new BufferGeometry(), { index, groups, drawRange });
  geometry.setAttribute("position", new BufferAttribute(posed, 3));
  // The ray is known to pass near, which spares a pass over the vertices for their bounds.
  geometry.boundingSphere = new Sphere(new Vector3(), Number.MAX_SAFE_INTEGER);
  const copy = new Mesh(geometry, mesh.material);
  copy.matrixWorld = mesh.matrixWorld;
  return copy;
}

function posedDistance(ray: Raycaster, actor: Object3D): number {
  updateWorld(actor);
  if (!isShown(actor) || !passesNear(ray, actor)) return Infinity;
  const parts: Object3D[] = [];
  actor.traverseVisible((node) => {
    parts.push(node instanceof SkinnedMesh ? posedCopy(node) : node);
  });
  const hits = ray.intersectObjects(parts, false);
  return hits.find((hit) => isOpaqueHit(hit, TAP_OPACITY))?.distance ?? Infinity;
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
