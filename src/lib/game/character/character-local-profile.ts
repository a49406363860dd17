/** A local character's file carries a reviewed rig record and its own clips. */
import { type AnimationClip, type Object3D, PropertyBinding } from "three";
import { isRecord } from "../../strict-records.ts";
import {
  type LocalCharacterKey,
  localCharacterKeys,
} from "../local-character-shared/local-keys.ts";
import { localGameError } from "../local-display-message.ts";
import { BINDING_BONES, humanoidBoneName, isCharacterBone, nodesOf } from "./character-rig.ts";

export {
  createLocalCharacterEffects,
  type LocalCharacterEffects,
  type LocalEffectsDiagnostics,
  localEffectSteps,
} from "../local-character-shared/local-effects.ts";

interface LoadedModel {
  scene: Object3D;
  animations: readonly AnimationClip[];
}

const CLIPS = ["Idle", "Walk", "Run", "Wave"];
const CHOICE_PREFIXES = ["catalog", "try", "owned", "account"];

function keyOfRecord(record: unknown): LocalCharacterKey {
  const fields = isRecord(record) ? record : {};
  const key = localCharacterKeys.find((key) => key === fields.runtimeKey);
  if (
    key &&
    fields.schema === "tolvane-local-rig/v1" &&
    fields.assetId === `local-character-${key}` &&
    fields.revision === 1 &&
    fields.retarget === "reviewed-world-space" &&
    typeof fields.sourceSha256 === "string" &&
    /^[0-9a-f]{64}$/.test(fields.sourceSha256)
  ) {
    return key;
  }
  throw localGameError(
    "plaza_roam.invalid_local_character_adaptation_version_967cb0c3",
    "本地角色适配版本无效",
  );
}

function coversBody(nodeNames: string[]): boolean {
  const names = new Set(nodeNames.map(humanoidBoneName));
  return BINDING_BONES.every((name) => names.has(name));
}

function checkSkeleton(scene: Object3D): void {
  const bones = nodesOf(scene).filter(isCharacterBone);
  if (coversBody(bones.map(({ name }) => name))) return;
  throw localGameError(
    "plaza_roam.the_local_character_s_body_skeleton_is_incomplete_6cad7fa5",
    "本地角色身体骨架不完整",
  );
}

const isPlayable = ({ duration, tracks }: AnimationClip) =>
  Number.isFinite(duration) &&
  duration > 0 &&
  tracks.length > 0 &&
  tracks.every(
    ({ times, values }) => times.every(Number.isFinite) && values.every(Number.isFinite),
  );

function checkClip(clip: AnimationClip | undefined, scene: Object3D): void {
  if (!clip || !isPlayable(clip)) {
    throw localGameError(
      "plaza_roam.the_local_character_is_missing_complete_adapted_animations_e3129f60",
      "本地角色缺少已适配的完整动作",
    );
  }
  const targets = clip.tracks.map(({ name }) => PropertyBinding.parseTrackName(name).nodeName);
  if (!targets.every((name) => name && scene.getObjectByName(name))) {
    throw localGameError(
      "plaza_roam.the_local_character_s_animation_joints_are_not_bound_62622fd9",
      "本地角色动作关节未绑定",
    );
  }
  if (!coversBody(targets)) {
    throw localGameError(
      "plaza_roam.the_local_character_s_animations_do_not_cover_the_body_joints_32768388",
      "本地角色动作没有覆盖身体关节",
    );
  }
}

/** The runtime key of a local character, null for any other model. Throws when it breaks a rule. */
export function localCharacterProfile({
  scene,
  animations,
}: LoadedModel): LocalCharacterKey | null {
  const record: unknown = scene.userData.tolvaneLocalRig;
  if (record === undefined || record === null) return null;
  const key = keyOfRecord(record);
  checkSkeleton(scene);
  for (const name of CLIPS) {
    const clip = animations.find((each) => each.name === name);
    checkClip(clip, scene);
  }
  return key;
}

/** Whether a character that is chosen under this id ought to bring its own clips. */
export const isLocalCharacterChoice = (id: string) => id.includes(":local-character-");

/** Whether the model brings its own clips. Throws when it came under another character's id. */
export function localCharacterClips(gltf: LoadedModel, choiceId: string): boolean {
  const key = localCharacterProfile(gltf);
  if (!key) return false;
  if (CHOICE_PREFIXES.some((prefix) => choiceId === `${prefix}:local-character-${key}`))
    return true;
  throw localGameError(
    "plaza_roam.the_character_product_identity_does_not_match_the_model_adaptation_i_1f3125bd",
    "角色商品与模型适配身份不一致",
  );
}
