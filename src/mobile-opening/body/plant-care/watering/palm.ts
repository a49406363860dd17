import { type Bone, type Object3D, Quaternion, type SkinnedMesh, Vector3 } from "three";
import type { Character } from "../../../../lib/game/character/character.ts";
import { skinnedMeshes } from "../../../../lib/game/character/character-rig.ts";
import { worldRotation } from "../../../../lib/game/character/rig-space.ts";
import { worldPoint } from "../../two-bone.ts";

export interface Palm {
  /** From the wrist: metres along the hand bone's own axes. */
  offset: Vector3;
  source: "hand-skin" | "knuckle";
  samples: number;
}

/** The vertices that mostly follow this bone, in its own frame. */
function skinOf(mesh: SkinnedMesh, bone: Bone): Vector3[] {
  const { position, skinIndex, skinWeight } = mesh.geometry.attributes;
  const joint = mesh.skeleton.bones.indexOf(bone);
  if (joint < 0 || !position || !skinIndex || !skinWeight) return [];
  const toBone = mesh.skeleton.boneInverses[joint].clone().multiply(mesh.bindMatrix);
  const points: Vector3[] = [];
  for (let vertex = 0; vertex < position.count; vertex += 1) {
    for (let slot = 0; slot < 4; slot += 1) {
      if (skinIndex.getComponent(vertex, slot) !== joint) continue;
      if (skinWeight.getComponent(vertex, slot) <= 0.5) continue;
      points.push(new Vector3().fromBufferAttribute(position, vertex).applyMatrix4(toBone));
    }
  }
  return points;
}

/** The middle of the right hand, whatever pose it shows. */
export function measurePalm({ root, bones }: Pick<Character, "root" | "bones">): Palm | null {
  const { RightHand: hand, RightHandMiddle1: knuckle } = bones;
  if (!hand) return null;
  const scale = hand.getWorldScale(new Vector3());
  const skin = skinnedMeshes(root).flatMap((mesh) => skinOf(mesh, hand));
  if (skin.length) {
    const sum = skin.reduce((all, point) => all.add(point), new Vector3());
    const offset = sum.divideScalar(skin.length).multiply(scale);
    return { offset, source: "hand-skin", samples: skin.length };
  }
  if (!knuckle) return null;
  const offset = hand.worldToLocal(knuckle.getWorldPosition(new Vector3()));
  return { offset: offset.multiply(scale).multiplyScalar(0.6), source: "knuckle", samples: 0 };
}

/** Where the palm is, by the hand's world matrix as it stands. */
export const palmPoint = (hand: Object3D, { offset }: Palm): Vector3 =>
  offset.clone().applyQuaternion(worldRotation(hand, new Quaternion())).add(worldPoint(hand));
