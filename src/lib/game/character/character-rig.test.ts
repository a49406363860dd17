import { AnimationClip, Bone, QuaternionKeyframeTrack, VectorKeyframeTrack } from "three";
import { expect, test } from "vitest";
import {
  bindCharacterClips,
  humanoidBoneName,
  humanoidBones,
  rigNodes,
  skinnedMeshes,
  smoothLocomotionLoop,
} from "./character-rig.ts";
import { cloneCharacterModel } from "./clone-character-model.ts";
import { foreignRig } from "./test-rig.ts";

test.each([
  ["Armature|mixamorig:LeftArm", "LeftArm"],
  ["mixamorigHips", "Hips"],
  ["pelvis", "Hips"],
  ["rp_anna_rigged_001_idling_upperarm_l", "LeftArm"],
  ["rp_anna_001_hip", "Hips"],
  ["rp_anna_001_hips", "rp_anna_001_hips"],
  ["c_arm_twist.r", "RightArm"],
  ["c_leg_stretchl", "LeftLeg"],
  ["CC_Base_R_Thigh", "RightUpLeg"],
  ["mixamorig:LeftHandIndex1", "LeftHandIndex1"],
  ["constructor", "constructor"],
])("%s is the bone %s", (name, humanoid) => {
  expect(humanoidBoneName(name)).toBe(humanoid);
});

test("a downloaded bone name can't reach the record's prototype", () => {
  const bone = Object.assign(new Bone(), { name: "__proto__" });
  const bones = humanoidBones(bone);
  expect([Object.values(bones), bones.position, bones.constructor]).toEqual([
    [bone],
    undefined,
    undefined,
  ]);
});

test("a clone has one skeleton of its own where its source had one", () => {
  const { scene } = foreignRig();
  const model = cloneCharacterModel(scene);
  const skeletons = [...new Set(skinnedMeshes(model).map((mesh) => mesh.skeleton))];
  expect(skeletons).toHaveLength(1);
  expect(skeletons[0].bones[0]).toBe(rigNodes(model).get("Hips"));
});

test("binding carries a clip onto the target's names, size and rest pose", () => {
  const [source, target] = [1, 3].map((hipHeight) => {
    const { scene } = foreignRig();
    rigNodes(scene).get("Hips")!.position.set(0, hipHeight, 0);
    return scene.add(Object.assign(new Bone(), { name: "root" }));
  });
  const head = Object.assign(rigNodes(target).get("Head")!, { name: "CC_Base_Head" });
  head.quaternion.set(0, 1, 0, 0);
  const clip = new AnimationClip("Walk", 1, [
    new VectorKeyframeTrack("mixamorigHips.position", [0], [0.5, 1.5, 0]),
    new VectorKeyframeTrack("root.position", [0], [0, 0, 9]),
    new QuaternionKeyframeTrack("mixamorigHead.quaternion", [0], [1, 0, 0, 0]),
    new VectorKeyframeTrack("tail.position", [0], [1, 1, 1]),
  ]);
  const [{ tracks }] = bindCharacterClips([clip], source, target);
  expect(
    tracks.map(({ name, values }) => [
      name,
      ...values.map((value) => Math.round(value * 10) / 10 + 0),
    ]),
  ).toEqual([
    ["mixamorigHips.position", 1.5, 4.5, 0],
    ["root.position", 0, 0, 0],
    ["CC_Base_Head.quaternion", 0, 0, 1, 0],
  ]);
  expect([...clip.tracks[0].values]).toEqual([0.5, 1.5, 0]);

  head.removeFromParent();
  rigNodes(source).get("LeftFoot")!.removeFromParent();
  expect(() => bindCharacterClips([], source, target)).toThrow(
    "人物骨架缺少动作关节：Head、LeftFoot",
  );
});

test.each([
  ["Walk", 1, 0.1, 1.08],
  ["Idle", 2, 0.1, 2.12],
  ["Walk", 1, 0.002, 1],
  ["Jump", 1, 0.1, 1],
])("a %s of %d s that ends %d off lasts %d s", (name, duration, gap, closed) => {
  const track = new VectorKeyframeTrack("a.position", [0, duration], [0, 0, 0, gap, 0, 0]);
  const { duration: length, tracks } = smoothLocomotionLoop(
    new AnimationClip(name, duration, [track]),
  );
  expect(length).toBeCloseTo(closed);
  expect(tracks[0].values.at(-3)).toBeCloseTo(closed > duration ? 0 : gap, 5);
});
