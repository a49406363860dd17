/** Who the study can show, and what it can have them do. */

import type { WebGLRenderer } from "three";
import { KTX2Loader } from "three/addons/loaders/KTX2Loader.js";
import { MIB } from "../../../lib/bytes.ts";
import type { Character } from "../../../lib/game/character/character.ts";
import { everydayActions } from "../../../lib/game/character/character-everyday.ts";
import type { CharacterChoice } from "../../../lib/game/character-files/character-choice.ts";
import type { AnimationProfile } from "../../../lib/game/character-files/character-resources.ts";
import { motionCatalog, motionDefinition } from "../../../lib/game/motion/motion-catalog.ts";
import { loadCapturedMotion } from "../../../lib/game/motion/motion-library.ts";
import { yieldTask } from "../../../lib/yielding.ts";
import { displayError } from "../../../localization/display-errors.ts";
import { characterAssetUrl } from "../../feed/character-assets.ts";
import { CharacterResources, createPublicCharacterCatalogPort } from "../character-runtime.ts";

export interface StudyAction {
  id: string;
  /** zh-CN source text. */
  label: string;
}

export const GESTURES: readonly StudyAction[] = [
  { id: "wave", label: "挥手" },
  ...everydayActions,
  { id: "cheer", label: "欢呼" },
  { id: "heart", label: "比心" },
  { id: "hug", label: "拥抱" },
  { id: "highfive", label: "击掌" },
  { id: "water", label: "浇水" },
  ...motionCatalog.filter(({ kind }) => kind !== "dance"),
];

export const DANCES: readonly StudyAction[] = motionCatalog.filter(({ kind }) => kind === "dance");

const assetsUrl = (path: string) =>
  new URL(`../marquil-roam/assets/${path}`, document.baseURI).href;

/** With a resident's budgets, so that what loads here loads there. */
export function createStudyResources(renderer: WebGLRenderer): CharacterResources {
  const ktx2 = new KTX2Loader().setTranscoderPath(assetsUrl("basis/")).detectSupport(renderer);
  return new CharacterResources(ktx2, {
    rawLimit: 24 * MIB,
    decodedLimit: 72 * MIB,
    timeoutMs: 12_000,
    colourTextureSize: 2048,
    assetsBaseUrl: assetsUrl(""),
    yieldControl: yieldTask,
  });
}

/**
 * The catalogue takes models from public https hosts only, and a developer's store is none. Those
 * of the deployment's own store are let in here.
 */
function fromOwnStore(choice: CharacterChoice): CharacterChoice[] {
  if (choice.available) return [choice];
  try {
    const modelUrl = characterAssetUrl(choice.appearance?.glb_url, { model: true });
    const thumbnail = characterAssetUrl(choice.appearance?.avatar_thumbnail_url);
    return [{ ...choice, available: true, reason: undefined, modelUrl, thumbnail }];
  } catch {
    return [];
  }
}

export async function readPeople(signal: AbortSignal): Promise<CharacterChoice[]> {
  const { choices, error } = await createPublicCharacterCatalogPort().load(signal);
  const people = choices.flatMap(fromOwnStore);
  if (people.length === 0) throw displayError(error ?? "暂时没有可用的角色");
  return people;
}

/** Installs the captured motion that an action needs, if it needs one. */
export async function prepareAction(actor: Character, action: string, profile: AnimationProfile) {
  const definition = motionDefinition(action);
  if (!definition || actor.hasMotion(definition.clip)) return;
  const file = definition.variants?.[profile] ?? definition.clip;
  const motion = await loadCapturedMotion(assetsUrl(`motions/${file}.json`));
  actor.installMotion({ ...motion, id: definition.clip, loop: true });
}
