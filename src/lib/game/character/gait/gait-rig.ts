/** What a gait measures once of a rig in its neutral pose. Frames and axes are in the body frame. */
import { type Object3D, Quaternion, Vector3 } from "three";
import { type HumanoidBones, SIDES, type Side } from "../character-rig.ts";
import { between, positionIn, updateWorld, worldRotation } from "../rig-space.ts";

export const X_AXIS = new Vector3(1, 0, 0);
export const Y_AXIS = new Vector3(0, 1, 0);

interface Limb {
  upper: Object3D;
  lower: Object3D;
  end: Object3D;
  /** +1 on the body's left, −1 on its right. */
  side: number;
  /** The nodes from `upper` and from `lower` down to `end`; a rig may have twist bones between. */
  fromUpper: readonly Object3D[];
  fromLower: readonly Object3D[];
}

export interface GaitLeg extends Limb {
  toe: Object3D | undefined;
  /** The foot's rotation, turned to point straight ahead. */
  footFrame: Quaternion;
  footPitch: number;
  /** The foot's pitch against the shin. */
  neutralAnkle: number;
  /** Where this frame's clip put the ankle, in the world. */
  animatedAnkle: Vector3;
  /** From ankle to toe in this frame's clip. */
  animatedToe: Vector3;
}

export interface GaitArm extends Limb {
  upperFrame: Quaternion;
  lowerFrame: Quaternion;
  handFrame: Quaternion;
  upperAxis: Vector3;
  lowerAxis: Vector3;
}

export interface GaitPelvis {
  bone: Object3D;
  spine: Object3D | undefined;
  frame: Quaternion;
  inverseFrame: Quaternion;
  /** Across the body, in root coordinates. */
  neutralX: number;
}

export interface GaitRig {
  pelvis: GaitPelvis | undefined;
  legs: GaitLeg[];
  arms: GaitArm[];
  /** Parents first: the nodes whose matrices tell where the clip put pelvis, spine and feet. */
  sampled: readonly Object3D[];
  /** Parents first: the nodes that the limbs need again after the pelvis has moved. */
  carried: readonly Object3D[];
}

/** Elevation above the horizontal plane. */
export const pitchOf = ({ x, y, z }: Vector3) => Math.atan2(y, Math.sqrt(x * x + z * z));

/** The angle forward from hanging straight down. */
export const swingOf = ({ y, z }: Vector3) => Math.atan2(z, -y);

/** `top` and the nodes below it that lead to any of `ends`, parents first. */
function pathsTo(top: Object3D, ends: readonly (Object3D | undefined)[]): Object3D[] {
  const wanted = new Set(ends);
  for (const end of ends) end?.traverseAncestors((node) => wanted.add(node));
  const nodes: Object3D[] = [];
  top.traverse((node) => {
    if (node === top || wanted.has(node)) nodes.push(node);
  });
  return nodes;
}

export function measureGaitRig(root: Object3D, bones: HumanoidBones): GaitRig {
  updateWorld(root);
  const toBody = worldRotation(root, new Quaternion()).invert();
  const frameOf = (bone: Object3D) => worldRotation(bone, new Quaternion()).premultiply(toBody);
  const bodyVector = (from: Object3D, to: Object3D) => between(from, to).applyQuaternion(toBody);

  const limbOf = (name: Side, keys: string[]): Limb[] => {
    const [upper, lower, end] = keys.map((key) => bones[name + key]);
    if (!upper || !lower || !end) return [];
    const side = Math.sign(positionIn(root, upper).x) || (name === "Left" ? 1 : -1);
    const [fromUpper, fromLower] = [pathsTo(upper, [lower, end]), pathsTo(lower, [end])];
    return [{ upper, lower, end, side, fromUpper, fromLower }];
  };
  const legOf = (limb: Limb, toe: Object3D | undefined): GaitLeg => {
    const toeVector = toe ? bodyVector(limb.end, toe) : new Vector3(0, 0, 1);
    const ahead = new Quaternion().setFromAxisAngle(Y_AXIS, -Math.atan2(toeVector.x, toeVector.z));
    const footPitch = pitchOf(toeVector);
    return {
      ...limb,
      toe,
      footFrame: frameOf(limb.end).premultiply(ahead),
      footPitch,
      neutralAnkle: footPitch - swingOf(bodyVector(limb.lower, limb.end)),
      animatedAnkle: new Vector3(),
      animatedToe: new Vector3(),
    };
  };
  const armOf = (limb: Limb): GaitArm => ({
    ...limb,
    upperFrame: frameOf(limb.upper),
    lowerFrame: frameOf(limb.lower),
    handFrame: frameOf(limb.end),
    upperAxis: bodyVector(limb.upper, limb.lower).normalize(),
    lowerAxis: bodyVector(limb.lower, limb.end).normalize(),
  });

  const legs = SIDES.flatMap((side) =>
    limbOf(side, ["UpLeg", "Leg", "Foot"]).map((limb) => legOf(limb, bones[`${side}ToeBase`])),
  );
  const arms = SIDES.flatMap((side) => limbOf(side, ["Arm", "ForeArm", "Hand"]).map(armOf));
  const { Hips: hips, Spine: spine } = bones;
  const pelvis = hips && {
    bone: hips,
    spine,
    frame: frameOf(hips),
    inverseFrame: frameOf(hips).invert(),
    neutralX: positionIn(root, hips).x,
  };
  const settled = new Set(hips ? pathsTo(root, [hips]) : []);
  const limbEnds = [...legs, ...arms].map((limb) => limb.end);
  return {
    pelvis,
    legs,
    arms,
    sampled: pathsTo(root, [hips, spine, ...legs.flatMap((leg) => [leg.end, leg.toe])]),
    carried: pathsTo(root, limbEnds).filter((node) => !settled.has(node)),
  };
}
