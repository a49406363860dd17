import { Euler, MathUtils, Matrix4, Quaternion, Vector3 } from "three";

/** Metres; +x is the figure's left, +y up, +z the way it faces. */
export type Point = readonly [x: number, y: number, z: number];

/** A bone at rest. Parents stand before their children in a skeleton. */
export interface Joint {
  name: string;
  parent?: string;
  /** In the figure's space, not the parent's. */
  at: Point;
  /** The bone's own axes, for a bone without children; all others have the figure's. */
  axes?: Quaternion;
}

export interface Pose {
  /** Turns from rest, each about its bone's own axes. */
  turns: Record<string, Quaternion>;
  /** How far the first bone has moved from rest. */
  shift?: Point;
  /** How far other bones have moved from rest, each within its parent. */
  slides?: Record<string, Point>;
}

/** A turn in degrees: about z first, then y, then x. */
export function turn(x: number, y = 0, z = 0): Quaternion {
  const { degToRad } = MathUtils;
  return new Quaternion().setFromEuler(new Euler(degToRad(x), degToRad(y), degToRad(z)));
}

/** A bone's place and rotation within its parent. */
export function localTransform(skeleton: readonly Joint[], joint: Joint, pose?: Pose) {
  const parent = skeleton.find(({ name }) => name === joint.parent);
  const position = new Vector3(...joint.at);
  if (parent) position.sub(new Vector3(...parent.at));
  else if (pose?.shift) position.add(new Vector3(...pose.shift));
  const slide = pose?.slides?.[joint.name];
  if (slide) position.add(new Vector3(...slide));
  const rotation = joint.axes?.clone() ?? new Quaternion();
  const turned = pose?.turns[joint.name];
  return { position, rotation: turned ? rotation.multiply(turned) : rotation };
}

/** Every bone's matrix in the figure's space, in the skeleton's order. */
export function boneMatrices(skeleton: readonly Joint[], pose?: Pose): Matrix4[] {
  const matrices = new Map<string | undefined, Matrix4>([[undefined, new Matrix4()]]);
  return skeleton.map((joint) => {
    const { position, rotation } = localTransform(skeleton, joint, pose);
    const matrix = new Matrix4().compose(position, rotation, new Vector3(1, 1, 1));
    matrices.set(joint.name, matrix.premultiply(matrices.get(joint.parent)!));
    return matrix;
  });
}
