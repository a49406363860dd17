import type { BufferGeometry, Mesh, Object3D } from "three";

/**
 * Marks a group that is hung under a room's root but is no part of the baked room: a book, a curtain,
 * ink on a wall. Nobody collides with it, and no published layout knows of it.
 */
export function markRoomProp<Group extends Object3D>(group: Group): Group {
  group.userData.roomProp = true;
  return group;
}

export const isRoomProp = (node: Object3D) => node.userData.roomProp === true;

const wholes = new WeakMap<BufferGeometry, BufferGeometry>();

/** Says that a mesh of the room may draw `part` in place of `whole`: a prop draws the rest of it. */
export function markPartOf(whole: BufferGeometry, part: BufferGeometry): void {
  wholes.set(part, whole);
}

/** The geometry with which a mesh was baked, whatever part of it the mesh draws now. */
export const bakedGeometry = ({ geometry }: Mesh) => wholes.get(geometry) ?? geometry;

/** The meshes at and below `top` in scene order, without the props that hang below it. */
export function roomMeshes(top: Object3D, found: Mesh[] = []): Mesh[] {
  if ((top as Mesh).isMesh) found.push(top as Mesh);
  for (const child of top.children) if (!isRoomProp(child)) roomMeshes(child, found);
  return found;
}

/** Whether the node hangs below `root`, and all from it up to there is visible. */
export function isShownUnder(node: Object3D | null, root: Object3D): boolean {
  if (!node?.visible) return false;
  return node === root || isShownUnder(node.parent, root);
}

/** A node's own source instance: negative marks the building, others a furniture instance. */
export function ownSourceInstance({ userData }: Object3D): unknown {
  return userData.sourceInstance ?? userData.source_instance;
}
