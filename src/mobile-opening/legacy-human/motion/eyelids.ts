import { type Object3D, PropertyBinding, Quaternion } from "three";
import type { Character } from "../../../lib/game/character/character.ts";

const LID = /lid$/i;

function turnedFurthest(values: ArrayLike<number>): Quaternion {
  const keys = Array.from({ length: values.length / 4 }, (_, at) =>
    new Quaternion().fromArray(values, 4 * at),
  );
  const [open] = keys;
  return keys.reduce((most, key) => (key.angleTo(open) > most.angleTo(open) ? key : most));
}

/**
 * Returns what shuts the eyes: by the face's own controls, or as far as the idle clip does in a blink.
 * Without lids it does nothing.
 */
export function findEyelids(character: Character): () => void {
  const { model, locomotion } = character;
  const lids = (locomotion.Idle?.getClip().tracks ?? []).flatMap(({ name, values }) => {
    const { nodeName, propertyName } = PropertyBinding.parseTrackName(name);
    const node = PropertyBinding.findNode(model, nodeName) as Object3D | null;
    const isLid = node && LID.test(node.name) && propertyName === "quaternion";
    return isLid ? [{ node, shut: turnedFurthest(values) }] : [];
  });
  return () => {
    character.localEffects?.shutEyes();
    for (const { node, shut } of lids) node.quaternion.copy(shut);
  };
}
