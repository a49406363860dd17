// Not built yet: the fingers, face and arm skinning of a local character.
import type { Mesh, Object3D } from "three";
import type { LocalCharacterKey } from "./character-local-profile.ts";
import type { HumanoidBones } from "./character-rig.ts";

export interface LocalCharacterEffects {
  readonly diagnostics: { profile: LocalCharacterKey };
  morphPoseIndices(mesh: Mesh): readonly number[];
  restore(): void;
  update(action: string, time: number, duration: number, deferSync?: boolean): void;
  sync(): void;
  dispose(): void;
}

export function createLocalCharacterEffects(
  _root: Object3D,
  _bones: HumanoidBones,
  profile: LocalCharacterKey,
  _options: { planningSourceRoot?: Object3D | null } = {},
): LocalCharacterEffects {
  const idle = { restore() {}, update() {}, sync() {}, dispose() {} };
  return { diagnostics: { profile }, morphPoseIndices: () => [], ...idle };
}
