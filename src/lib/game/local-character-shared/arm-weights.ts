/** Which vertices belong to the arms, and their weights freed of pull from neighbouring bones. */
import { Float32BufferAttribute, MathUtils, type Object3D, type SkinnedMesh, Vector3 } from "three";
import { type HumanoidBones, SIDES } from "../character/character-rig.ts";
import { fourOf, valuesOf, worldVertex } from "./limb-pose.ts";

const { smoothstep } = MathUtils;

/** An upper arm or a forearm, in the world. */
interface Segment {
  start: Vector3;
  axis: Vector3;
  length: number;
  /** Its bone and that one's twist bones. */
  family: Set<Object3D>;
}

export interface Arms {
  /** From each upper arm down to the hand, without fingers. */
  bones: Set<Object3D>;
  segments: Segment[];
}

export interface ArmWeights {
  /** Each vertex's share of rigid skinning. */
  mask: Float32Array;
  revised: Float32BufferAttribute;
  volumeVertices: number;
  localizedSkinVertices: number;
  maxRemovedWeight: number;
}

const MAX_MASK = 0.85;
const HELPER_BONE = /elbow|sharebone/i;

/** The node and all below it, but nothing below `last`. */
const downTo = (node: Object3D, last?: Object3D): Object3D[] =>
  node === last ? [node] : [node, ...node.children.flatMap((child) => downTo(child, last))];

function segmentOf(first?: Object3D, second?: Object3D): Segment[] {
  if (!first || !second) return [];
  const start = first.getWorldPosition(new Vector3());
  const span = second.getWorldPosition(new Vector3()).sub(start);
  const family = downTo(first, second).filter(
    (bone) => bone !== second && !HELPER_BONE.test(bone.name),
  );
  return [{ start, length: span.length(), axis: span.normalize(), family: new Set(family) }];
}

export function findArms(bones: HumanoidBones): Arms {
  const sides = SIDES.map((side) => ["Arm", "ForeArm", "Hand"].map((part) => bones[side + part]));
  return {
    bones: new Set(sides.flatMap(([arm, , hand]) => (arm ? downTo(arm, hand) : []))),
    segments: sides.flatMap(([arm, forearm, hand]) => [
      ...segmentOf(arm, forearm),
      ...segmentOf(forearm, hand),
    ]),
  };
}

const weightOn = (set: Set<Object3D>, bones: Object3D[], weights: number[]) =>
  weights.reduce((sum, weight, slot) => sum + (set.has(bones[slot]) ? weight : 0), 0);

/** For a point in the middle of a segment: its weights moved onto that segment's own bones. */
function localize(point: Vector3, bones: Object3D[], weights: number[], segments: Segment[]) {
  for (const { start, axis, length, family } of segments) {
    const offset = point.clone().sub(start);
    const along = offset.dot(axis) / length;
    const radial = offset.addScaledVector(axis, -along * length).length() / length;
    const own = weightOn(family, bones, weights);
    if (!(along >= 0.18 && along <= 0.88 && radial <= 0.28) || own < 0.65 || own > 0.99999)
      continue;
    const amount = smoothstep(along, 0.18, 0.34) * (1 - smoothstep(along, 0.7, 0.88));
    const kept = weights.map((weight, slot) => weight * (family.has(bones[slot]) ? 1 : 1 - amount));
    const sum = kept.reduce((a, b) => a + b);
    return { weights: kept.map((weight) => weight / sum), removed: (1 - own) * amount };
  }
  return undefined;
}

/** Only bare skin has its weights revised; clothes keep theirs. */
export function weighArms(mesh: SkinnedMesh, arms: Arms, isSkin: boolean): ArmWeights {
  const { skinIndex, skinWeight } = mesh.geometry.attributes;
  const result: ArmWeights = {
    mask: new Float32Array(skinWeight.count),
    revised: new Float32BufferAttribute(valuesOf(skinWeight), 4),
    volumeVertices: 0,
    localizedSkinVertices: 0,
    maxRemovedWeight: 0,
  };
  for (let vertex = 0; vertex < skinWeight.count; vertex++) {
    const bones = fourOf(skinIndex, vertex).map((index) => mesh.skeleton.bones[index]);
    const weights = fourOf(skinWeight, vertex);
    const arm = weightOn(arms.bones, bones, weights);
    result.mask[vertex] = smoothstep(arm, 0.45, 0.85) * MAX_MASK;
    if (result.mask[vertex] > 0.001) result.volumeVertices++;
    const local =
      isSkin && arm >= 0.65 && localize(worldVertex(mesh, vertex), bones, weights, arms.segments);
    if (!local) continue;
    result.revised.set(local.weights, vertex * 4);
    result.localizedSkinVertices++;
    result.maxRemovedWeight = Math.max(result.maxRemovedWeight, local.removed);
  }
  return result;
}
