import type { Object3D } from "three";
import { finish } from "../../steps.ts";
import { type HumanoidBones, isCharacterMesh, nodesOf } from "../character/character-rig.ts";
import { refineAppearance } from "./appearance-profiles.ts";
import { captureBoneFacialControls, updateBoneFacialControls } from "./bone-facial-profiles.ts";
import { captureFacialControls, updateFacialControls } from "./facial-profiles.ts";
import { captureHandRelaxation } from "./hand-relaxation.ts";
import {
  type AdaptedMeshReport,
  createPlanningLimbSkinning,
  limbSkinningSteps,
  type PlanningMeshReport,
} from "./limb-skinning.ts";
import type { LocalCharacterKey } from "./local-keys.ts";

export interface LocalEffectsDiagnostics {
  profile: LocalCharacterKey;
  fingerControls: number;
  morphControls: number;
  facialBones: number;
  volumeSkinning: AdaptedMeshReport[] | PlanningMeshReport[];
}

/** Hands, face and skin of one local character, laid over its body's pose in every frame. */
export interface LocalCharacterEffects {
  diagnostics: LocalEffectsDiagnostics;
  /** The morph targets of a mesh that are expression, not shape. */
  morphPoseIndices(mesh: Object3D): readonly number[];
  /** Takes the last frame's effects off again; call it before the body is posed. */
  restore(): void;
  /** `time` counts seconds since the action began. With `deferSync` the caller owes a `sync`. */
  update(action: string, time: number, duration: number, deferSync?: boolean): void;
  /** Until the next `update`. */
  shutEyes(): void;
  /** Lets the skin follow joints that were moved since. */
  sync(): void;
  dispose(): void;
}

/**
 * Captures hands and face as they stand now. For an isolated copy, `planningSourceRoot` is the root
 * of the drawn character, whose geometry and materials it shares and leaves alone.
 */
export function* localEffectSteps(
  root: Object3D,
  bones: HumanoidBones,
  key: LocalCharacterKey,
  { planningSourceRoot = null }: { planningSourceRoot?: Object3D | null } = {},
): Generator<void, LocalCharacterEffects> {
  root.updateMatrixWorld(true);
  const meshes = nodesOf(root).filter(isCharacterMesh);
  const hands = captureHandRelaxation(root, key);
  const morphFace = captureFacialControls(meshes, key);
  const boneFace = captureBoneFacialControls(root, key);
  if (!planningSourceRoot) refineAppearance(root, key);
  yield;
  const skinning = planningSourceRoot
    ? createPlanningLimbSkinning(root, planningSourceRoot)
    : yield* limbSkinningSteps(root, bones);
  const morphs = morphFace?.controls ?? [];

  function pose(enabled: boolean, action: string, time: number, duration: number) {
    hands.update(action, time, duration);
    updateFacialControls(morphFace, time, enabled, action, duration);
    updateBoneFacialControls(boneFace, time, enabled, action, duration);
  }

  function sync() {
    root.updateMatrixWorld(true);
    skinning.update();
  }

  return {
    diagnostics: {
      profile: key,
      fingerControls: hands.count,
      morphControls: morphs.length,
      facialBones: boneFace ? boneFace.controls.length + boneFace.details.length : 0,
      volumeSkinning: skinning.diagnostics,
    },
    morphPoseIndices: (mesh) =>
      Object.freeze(morphs.filter((control) => control.mesh === mesh).map(({ index }) => index)),
    restore: () => pose(false, "rest", 0, 1),
    update(action, time, duration, deferSync = false) {
      pose(true, action === "relax" || action === "lie" ? "rest" : action, time, duration);
      if (!deferSync) sync();
    },
    shutEyes() {
      const midBlink = [0.3, true, "rest", 1, "blink"] as const;
      updateFacialControls(morphFace, ...midBlink);
      updateBoneFacialControls(boneFace, ...midBlink);
    },
    sync,
    dispose: skinning.dispose,
  };
}

export const createLocalCharacterEffects = (...given: Parameters<typeof localEffectSteps>) =>
  finish(localEffectSteps(...given));
