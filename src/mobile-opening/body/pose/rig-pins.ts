import { attributeVersion } from "../../../lib/attribute-version.ts";
import { skinnedMeshes } from "../../../lib/game/character/character-rig.ts";
import type { MeasuredActor } from "../../../lib/game/character/skin-samples.ts";

export type PinnedActor = MeasuredActor & { disposed?: boolean };

/** Returns whether the actor still has the bones, in the same tree, that it has now. */
export function pinBones(actor: PinnedActor): () => boolean {
  const { root, model } = actor;
  const pins = Object.entries(actor.bones).map(([name, bone]) => ({
    name,
    bone,
    parent: bone?.parent,
  }));
  return () =>
    !actor.disposed &&
    actor.root === root &&
    actor.model === model &&
    pins.every(({ name, bone, parent }) => actor.bones[name] === bone && bone?.parent === parent);
}

/**
 * Like `pinBones`, and the skin must be the one that was measured. Weights aren't pinned: some
 * people's appearance switches between sets of them from frame to frame.
 */
export function pinRig(actor: PinnedActor): () => boolean {
  const hasBones = pinBones(actor);
  const pins = skinnedMeshes(actor.model).map((mesh) => {
    const { geometry, skeleton } = mesh;
    const { position } = geometry.attributes;
    const version = attributeVersion(position);
    return () =>
      mesh.geometry === geometry &&
      mesh.skeleton === skeleton &&
      geometry.attributes.position === position &&
      attributeVersion(position) === version;
  });
  return () => hasBones() && pins.every((holds) => holds());
}
