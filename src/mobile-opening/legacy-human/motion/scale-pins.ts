import { type KeyframeTrack, type Object3D, PropertyBinding, type Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { isCharacterBone } from "../../../lib/game/character/character-rig.ts";

/** Two steps of a single-precision number, as a share of it. */
const ROUNDING = 2 * 2 ** -23;

function onlyRepeats({ values }: KeyframeTrack, neutral: Vector3): boolean {
  return values.every((value, at) => {
    const rest = neutral.getComponent(at % 3);
    const size = Math.max(Math.abs(value), Math.abs(rest), Number.MIN_VALUE);
    return value === values[at % 3] && Math.abs(value - rest) <= ROUNDING * size;
  });
}

/**
 * Some clips repeat the scale of a node that is no bone, rounded. Returns what gives such nodes their
 * exact scale back; a node that any clip really scales is left alone.
 */
export function pinAuthoredScales({ model, locomotion }: Character): () => void {
  const isConstant = new Map<Object3D, boolean>();
  for (const track of Object.values(locomotion).flatMap((action) => action.getClip().tracks)) {
    const path = PropertyBinding.parseTrackName(track.name);
    if (path.propertyName !== "scale" || path.objectName || path.propertyIndex) continue;
    if (!path.nodeName || track.getValueSize() !== 3) continue;
    const node = PropertyBinding.findNode(model, path.nodeName) as Object3D | null;
    if (!node || isCharacterBone(node)) continue;
    isConstant.set(node, isConstant.get(node) !== false && onlyRepeats(track, node.scale));
  }
  const pins = [...isConstant.keys()]
    .filter((node) => isConstant.get(node))
    .map((node) => ({ node, scale: node.scale.clone() }));
  return () => {
    for (const { node, scale } of pins) node.scale.copy(scale);
  };
}
