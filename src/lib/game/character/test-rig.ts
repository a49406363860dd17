/** A boxy person from another workshop than the sample people's, for tests. */
import {
  Bone,
  BoxGeometry,
  Float32BufferAttribute,
  Group,
  MeshStandardMaterial,
  Skeleton,
  SkinnedMesh,
  Uint16BufferAttribute,
  Vector3,
} from "three";
import { bodySkeleton, PELVIS } from "../../../../sample-world/people/skeleton.ts";
import type { CapturedMotion } from "../motion/captured-motion.ts";
import type { Character, CharacterModel } from "./character.ts";
import { positionIn, updateWorld } from "./rig-space.ts";

const CENTIMETRES = 100;

function boxOn(joint: number, centre: Vector3, [width, height, depth]: number[]) {
  const box = new BoxGeometry(width, height, depth, 2, 2, 2).translate(...centre.toArray());
  const each = (slots: number[]) =>
    Array.from({ length: box.attributes.position.count }, () => slots).flat();
  box.setAttribute("skinIndex", new Uint16BufferAttribute(each([joint, 0, 0, 0]), 4));
  return box.setAttribute("skinWeight", new Float32BufferAttribute(each([1, 0, 0, 0]), 4));
}

/** The box around a joint: its size, and its centre's height above the joint; in metres. */
const PARTS: Record<string, [size: number[], lift: number]> = {
  Hips: [[0.3, 0.24, 0.2], 0],
  Head: [[0.2, 0.275, 0.2], 0.1375],
  LeftFoot: [[0.08, 0.07, 0.2], -0.035],
  RightFoot: [[0.08, 0.07, 0.2], -0.035],
};

/**
 * It is 1.66 m tall, with prefixed bone names, in centimetres, under an armature node that scales
 * it down and turns z up, and with four meshes on one skeleton.
 */
export function foreignRig(): CharacterModel {
  const armature = new Group();
  armature.name = "Armature";
  armature.scale.setScalar(1 / CENTIMETRES);
  armature.rotation.x = Math.PI / 2;
  const scene = new Group().add(armature);
  const joints = bodySkeleton().map((joint) => ({ ...joint, bone: new Bone() }));
  for (const { name, at, parent, bone } of joints) {
    bone.name = `mixamorig${name === PELVIS ? "Hips" : name}`;
    bone.position.fromArray(at);
    bone.scale.setScalar(1 / CENTIMETRES);
    (joints.find((joint) => joint.name === parent)?.bone ?? armature).attach(bone);
  }
  scene.updateMatrixWorld(true);
  const skeleton = new Skeleton(joints.map(({ bone }) => bone));
  for (const [name, [size, lift]] of Object.entries(PARTS)) {
    const index = skeleton.bones.findIndex((bone) => bone.name === `mixamorig${name}`);
    const centre = new Vector3(0, lift, 0).add(new Vector3(...joints[index].at));
    const material = new MeshStandardMaterial({
      name: name === "Hips" ? "Shirt" : name,
      metalness: 1,
    });
    const mesh = new SkinnedMesh(boxOn(index, centre, size), material);
    mesh.bind(skeleton);
    scene.add(mesh);
  }
  return { scene, animations: [] };
}

/** A motion of two seconds in which the hips make a quarter turn. */
export function turningMotion(id: string, loop = true): CapturedMotion {
  const row = (yaw: number) => [
    0,
    0,
    0,
    0,
    Math.sin(yaw / 2),
    0,
    Math.cos(yaw / 2),
    0,
    0,
    0,
    1,
    0,
    0,
    0,
    1,
  ];
  return {
    id,
    loop,
    duration: 2,
    names: ["Hips", "LeftFoot", "RightFoot"],
    bind: [
      [0, 1, 0],
      [0, 0, 1],
      [0, 0, 1],
    ],
    samples: [row(0), row(Math.PI / 2)],
  };
}

/** Where a joint is in its actor's frame. */
export function jointOf({ root, bones }: Character, name: string): Vector3 {
  updateWorld(root);
  return positionIn(root, bones[name]!);
}
