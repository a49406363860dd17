/** Turns the backend's character records into choices that the character loader can load. */
import type {
  CharacterChoice,
  CharacterGender,
} from "../../../lib/game/character-files/character-choice.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { characterAppearance } from "./accountProfile.ts";

export interface CharacterCatalog {
  choices: CharacterChoice[];
  activeId?: string;
}

/**
 * Tested on a parsed host name. The opening bracket refuses every IPv6 literal.
 */
const PRIVATE_HOST = /^(localhost|127\.|0\.|10\.|192\.168\.|169\.254\.|\[)/i;
/**
 * In order of preference. The first field with a value is taken and only then checked, so if its
 * address is refused there is no thumbnail, even when a later field has a good one.
 */
const THUMBNAILS = [
  "avatar_thumbnail_url",
  "avatar_url",
  "cover_image",
  "fullbody_url",
  "image_url",
];
const MAX_ID_LENGTH = 100;

/** The normalised address of a file on a public https host; nothing for any other. */
export function characterAssetURL(value: unknown): string | undefined {
  try {
    const { protocol, username, password, hostname, href } = new URL(String(value));
    const isPublic =
      protocol === "https:" && !username && !password && !PRIVATE_HOST.test(hostname);
    return isPublic ? href : undefined;
  } catch {
    return undefined;
  }
}

const text = (value: unknown, length = Infinity) =>
  typeof value === "string" ? value.trim().slice(0, length) : "";

/**
 * Matches whole words only, in any case and with outer spaces ignored: " Female " gives "girl",
 * while "女士" gives "unknown".
 */
function genderOf(value: unknown): CharacterGender {
  if (/^(boy|male|man|男性?)$/i.test(text(value))) return "boy";
  return /^(girl|female|woman|女性?)$/i.test(text(value)) ? "girl" : "unknown";
}

/** Nothing for a record without a usable id. */
export function normalize(
  item: Record<string, unknown>,
  access: CharacterChoice["access"],
): CharacterChoice | undefined {
  // A value that isn't a string becomes "" and fails the next test. " bare " is trimmed and
  // passes; "a.b" is refused for its dot.
  const id = text(access === "owned" ? item.character_id : item.id, MAX_ID_LENGTH);
  if (!/^[\w-]+$/.test(id)) return undefined;
  const name = text(item.name, 60);
  const modelUrl = characterAssetURL(item.glb_url);
  // The prefix keeps an owned character and a package with the same raw id apart. A record without
  // a usable model still becomes a choice, marked as unavailable with a reason.
  return {
    id: `${access}:${id}`,
    name: name || "未命名角色",
    ...(!name && { nameSource: "unnamed-character" }),
    fullbodyPortrait: characterAssetURL(item.fullbody_url),
    thumbnail: characterAssetURL(THUMBNAILS.map((field) => item[field]).find(Boolean)),
    modelUrl,
    gender: genderOf(item.gender),
    access,
    available: modelUrl !== undefined,
    ...(!modelUrl && { reason: "角色模型尚未就绪" }),
    ...(access === "owned"
      ? { ownedId: id }
      : {
          packageId: id,
          catalogEnvironment: "development",
          appearance: characterAppearance(item),
        }),
  };
}

/** The account's characters, then the packages; of several with one model the first counts. */
export function combineCharacterCatalog(
  market: readonly unknown[],
  owned: readonly unknown[],
  active?: unknown,
): CharacterCatalog {
  const read = (items: readonly unknown[], access: CharacterChoice["access"]) =>
    items.filter(isRecord).flatMap((item) => normalize(item, access) ?? []);
  const choices = new Map<string, CharacterChoice>();
  const models = new Set<string>();
  // Owned characters are read first, so a package with the same model is the one that is skipped.
  // Choices without a model are not compared by model.
  for (const choice of [...read(owned, "owned"), ...read(market, "try")]) {
    if (choice.modelUrl && models.has(choice.modelUrl)) continue;
    if (choice.modelUrl) models.add(choice.modelUrl);
    choices.set(choice.id, choice);
  }

  const account = isRecord(active) ? active : {};
  const [current] = read([account.user_character], "owned");
  if (current) {
    for (const { id, modelUrl } of choices.values()) {
      // The active character replaces other choices with its model. Deleting from a Map while
      // iterating over it is well defined.
      if (modelUrl && modelUrl === current.modelUrl && id !== current.id) choices.delete(id);
    }
    // Goes to the end, unless its id is already listed; then it keeps that place and takes the new
    // data.
    choices.set(current.id, current);
  }
  // Without a uuid this is "owned:", which matches no choice because ids can't be empty, so
  // `activeId` is left out below.
  const activeId = current?.id ?? `owned:${text(account.virtual_character_uuid, MAX_ID_LENGTH)}`;
  return { choices: [...choices.values()], ...(choices.has(activeId) && { activeId }) };
}
