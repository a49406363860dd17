import { Matrix4, type Object3D } from "three";

/** What is known of a node's place in the world. */
export interface Place {
  readonly node: Object3D;
  /** The node's world matrix, as of the last look. */
  readonly world: Matrix4;
  parent?: Place;
  /** The last look at the node, and the last one that found it moved. */
  seenAt: number;
  movedAt: number;
}

/**
 * Follows nodes to their places in the world. Looks are numbered upwards; within one look every node
 * is examined once, however many lie below it, and what stands still costs a comparison.
 */
export function createTransformWatch() {
  const places = new Map<Object3D, Place>();

  function watch(node: Object3D): Place {
    const place = places.get(node) ?? { node, world: new Matrix4(), seenAt: 0, movedAt: 0 };
    places.set(node, place);
    return place;
  }

  /** Brings a place up to date. */
  function look(place: Place, now: number): void {
    const { node, world, seenAt } = place;
    if (seenAt === now) return;
    place.seenAt = now;
    let isCarried = false;
    if (place.parent?.node !== (node.parent ?? undefined)) {
      place.parent = node.parent ? watch(node.parent) : undefined;
      isCarried = true;
    }
    if (place.parent) {
      look(place.parent, now);
      isCarried ||= place.parent.movedAt > seenAt;
    }
    if (isCarried || node.matrixAutoUpdate || node.matrixWorldNeedsUpdate) {
      node.updateWorldMatrix(false, false, isCarried);
    }
    if (world.equals(node.matrixWorld)) return;
    world.copy(node.matrixWorld);
    place.movedAt = now;
  }

  return { watch, look };
}
