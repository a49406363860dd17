import type { Object3D } from "three";

interface Pinnable {
  readonly root: Object3D;
  readonly model: Object3D;
  readonly disposed: boolean;
}

/** A test that holds while the actor lives and has the root and the model that it has now. */
export function pinActor(actor: Pinnable): () => boolean {
  const { root, model } = actor;
  return () => !actor.disposed && actor.root === root && actor.model === model;
}
