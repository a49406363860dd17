import { MathUtils, type Object3D, Quaternion, type Vector3 } from "three";

/** One bone's local transform. */
export interface BonePose {
  position: Vector3;
  quaternion: Quaternion;
  scale: Vector3;
}

export type PoseSnapshot = Map<Object3D, BonePose>;

/** A cross-fade from the pose that was shown when the animation mode changed; in seconds. */
export interface PoseBlend {
  from: PoseSnapshot;
  elapsed: number;
  duration: number;
}

export function placeAt(node: Object3D, { position, quaternion, scale }: BonePose): void {
  node.position.copy(position);
  node.quaternion.copy(quaternion);
  node.scale.copy(scale);
}

export function snapshotPose(bones: Iterable<Object3D>): PoseSnapshot {
  const pose: PoseSnapshot = new Map();
  for (const bone of bones) {
    pose.set(bone, {
      position: bone.position.clone(),
      quaternion: bone.quaternion.clone(),
      scale: bone.scale.clone(),
    });
  }
  return pose;
}

/** World matrices are left to the caller. */
export function restorePose(pose: PoseSnapshot): void {
  for (const [bone, saved] of pose) placeAt(bone, saved);
}

const rotation = new Quaternion();

/** Takes the bones from their present pose back towards the blend's start, by what is left of it. */
export function showPoseBlend({ from, elapsed, duration }: PoseBlend): void {
  const alpha = MathUtils.smoothstep(elapsed, 0, duration);
  for (const [bone, { position, quaternion, scale }] of from) {
    bone.position.lerpVectors(position, bone.position, alpha);
    bone.scale.lerpVectors(scale, bone.scale, alpha);
    bone.quaternion.copy(rotation.slerpQuaternions(quaternion, bone.quaternion, alpha));
  }
}
