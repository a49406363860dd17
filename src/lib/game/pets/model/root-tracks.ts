/** The tracks of a skeleton's root, read and rewritten in the frame of the root's parent. */
import {
  type AnimationClip,
  Euler,
  type KeyframeTrack,
  Matrix4,
  type Object3D,
  Quaternion,
  Vector3,
} from "three";
import { isCharacterBone, nodesOf } from "../../character/character-rig.ts";
import { groundDistance } from "../ground/ground-step.ts";

/** The bone by which clips would carry a pet away, as it stood when this was noted. */
export interface MotionRoot {
  name: string;
  uuid: string;
  /** Its local position. */
  rest: Vector3;
  /** Its parent's world matrix. */
  parent: Matrix4;
}

const ROOT_NAMES = ["root_bone_01", "Spine_base", "bip_pelvis"];

/** Unlike `updateWorldMatrix` alone, this also lets skinned meshes follow their place. */
export function refreshWorld(root: Object3D): void {
  root.updateWorldMatrix(true, false);
  root.updateMatrixWorld(true);
}

export const bonesOf = (root: Object3D) => nodesOf(root).filter(isCharacterBone);

export const topBones = (root: Object3D) =>
  bonesOf(root).filter((bone) => !isCharacterBone(bone.parent));

/** World matrices must be fresh. */
export function asMotionRoot({ name, uuid, position, parent }: Object3D): MotionRoot {
  return {
    name,
    uuid,
    rest: position.clone(),
    parent: parent?.matrixWorld.clone() ?? new Matrix4(),
  };
}

export function findMotionRoot(model: Object3D): MotionRoot | null {
  refreshWorld(model);
  const node =
    ROOT_NAMES.map((name) => model.getObjectByName(name)).find(Boolean) ?? topBones(model)[0];
  return node ? asMotionRoot(node) : null;
}

export function splitTrackName({ name }: KeyframeTrack): [node: string, property: string] {
  const dot = name.lastIndexOf(".");
  return [name.slice(0, Math.max(0, dot)), name.slice(dot + 1)];
}

export const rootPositionTrack = ({ tracks }: AnimationClip, root: MotionRoot) =>
  tracks.find(({ name }) => name === `${root.name}.position` || name === `${root.uuid}.position`);

export const rootRotationTrack = ({ tracks }: AnimationClip, root: MotionRoot) =>
  tracks.find(({ name }) => name === `${root.name}.quaternion`);

const positionKeys = ({ times, values }: KeyframeTrack, parent: Matrix4) =>
  Array.from(times, (_, key) => new Vector3().fromArray(values, key * 3).applyMatrix4(parent));

/** How far a position track leads away from its first key, horizontally. */
export function horizontalDrift(track: KeyframeTrack, parent: Matrix4): number {
  const keys = positionKeys(track, parent);
  return keys.reduce((most, key) => Math.max(most, groundDistance(keys[0], key)), 0);
}

/** Holds the root over its place of rest, and with `vertical` at its height too. */
export function pinRootPosition(track: KeyframeTrack, root: MotionRoot, vertical = false): void {
  const rest = root.rest.clone().applyMatrix4(root.parent);
  const toLocal = root.parent.clone().invert();
  positionKeys(track, root.parent).forEach((point, key) => {
    point.set(rest.x, vertical ? rest.y : point.y, rest.z);
    point.applyMatrix4(toLocal).toArray(track.values, key * 3);
  });
}

function parentRotation({ parent }: MotionRoot): Quaternion {
  const rotation = new Quaternion();
  parent.decompose(new Vector3(), rotation, new Vector3());
  return rotation;
}

/** The keys of a rotation track as angles whose `y` is the yaw. */
export function rootAngles({ times, values }: KeyframeTrack, root: MotionRoot): Euler[] {
  const parent = parentRotation(root);
  return Array.from(times, (_, key) => {
    const rotation = new Quaternion().fromArray(values, key * 4).premultiply(parent);
    return new Euler().setFromQuaternion(rotation, "YXZ");
  });
}

/** Gives every key the yaw of the first; pitch and roll stay. */
export function pinRootYaw(track: KeyframeTrack, root: MotionRoot): void {
  const toLocal = parentRotation(root).invert();
  const keys = rootAngles(track, root);
  keys.forEach((angles, key) => {
    angles.y = keys[0].y;
    new Quaternion()
      .setFromEuler(angles)
      .premultiply(toLocal)
      .toArray(track.values, key * 4);
  });
}
