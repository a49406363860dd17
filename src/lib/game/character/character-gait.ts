/** The correction that lies over sampled Walk and Run clips, in its two kinds. */
import { type Object3D, Vector3 } from "three";
import { clamp } from "../../numbers.ts";
import type { HumanoidBones } from "./character-rig.ts";
import { correctGait, type GaitStyle } from "./gait/gait-corrections.ts";
import { measureGaitRig, pitchOf, swingOf } from "./gait/gait-rig.ts";
import { createPlanningTokens, type PlanningTokens } from "./planning-tokens.ts";

const FADE_SECONDS = 0.18;

export interface CharacterGait extends PlanningTokens {
  /** Undoes the last correction. Call it before the mixer samples, which skips unchanged bones. */
  restore(): void;
  /** Drops the weight to 0 without a fade. */
  reset(): void;
  /** Fades in while `mode` is "Walk" or "Run", else out, and corrects the sampled pose. */
  apply(mode: string, dt: number, runWeight?: number): void;
}

function createGait(root: Object3D, bones: HumanoidBones, style: GaitStyle): CharacterGait {
  const rig = measureGaitRig(root, bones);
  const limbBones = [...rig.legs, ...rig.arms].flatMap((limb) => [
    limb.upper,
    limb.lower,
    limb.end,
  ]);
  const saved = [bones.Hips, bones.Spine, ...limbBones].flatMap((bone) =>
    bone ? [{ bone, rotation: bone.quaternion.clone() }] : [],
  );
  const savedPelvis = new Vector3();
  const state = { weight: 0, applied: false };
  return {
    ...createPlanningTokens(() => {
      const scalars = { ...state };
      const pelvis = savedPelvis.clone();
      const rotations = saved.map(({ rotation }) => rotation.clone());
      return () => {
        Object.assign(state, scalars);
        savedPelvis.copy(pelvis);
        for (const [at, { rotation }] of saved.entries()) rotation.copy(rotations[at]);
      };
    }),
    restore() {
      if (!state.applied) return;
      for (const { bone, rotation } of saved) bone.quaternion.copy(rotation);
      rig.pelvis?.bone.position.copy(savedPelvis);
      state.applied = false;
    },
    reset() {
      state.weight = 0;
    },
    apply(mode, dt, runWeight) {
      const sign = mode === "Walk" || mode === "Run" ? 1 : -1;
      state.weight = clamp(state.weight + (sign * Math.max(0, dt)) / FADE_SECONDS, 0, 1);
      if (state.weight === 0) return;
      for (const { bone, rotation } of saved) rotation.copy(bone.quaternion);
      if (rig.pelvis) savedPelvis.copy(rig.pelvis.bone.position);
      state.applied = true;
      correctGait(root, rig, style, style.running(mode, runWeight), state.weight);
    },
  };
}

/** The default engine's gait: arm limits switch with the clip, and a foot's pitch is limited as such. */
export function createLegacyCharacterGait(root: Object3D, bones: HumanoidBones): CharacterGait {
  return createGait(root, bones, {
    armSpread: 0.12,
    running: (mode) => Number(mode === "Run"),
    footPitch: ({ animatedToe }) => clamp(pitchOf(animatedToe), -0.95, 0.6),
  });
}

/** The adaptive engine's gait: arm limits follow the blend, and a foot flexes against its shin. */
export function createCharacterGait(
  root: Object3D,
  bones: HumanoidBones,
  { armSpread = 0.12 }: { armSpread?: number } = {},
): CharacterGait {
  return createGait(root, bones, {
    armSpread: clamp(armSpread, 0.1, 0.32),
    running: (mode, runWeight = Number(mode === "Run")) => clamp(runWeight, 0, 1),
    footPitch({ animatedToe, neutralAnkle }, shin) {
      const neutral = swingOf(shin) + neutralAnkle;
      const flexion = Math.atan2(animatedToe.y, animatedToe.z) - neutral;
      return neutral + clamp(Math.atan2(Math.sin(flexion), Math.cos(flexion)), -0.65, 0.45);
    },
  });
}
