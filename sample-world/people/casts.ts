/** Who lives in which room of the catalogue. */
import type { CompanionAsset } from "../../src/mobile-opening/feed/room-cast.ts";
import { WELL_KNOWN_RESIDENT, WELL_KNOWN_ROOM_ID } from "../catalogue/well-known-room.ts";
import type { WorldIndex } from "../world-format.ts";
import { PETS_ONLY_ROW, petsOfRow } from "./pet-casts.ts";
import { personPaths } from "./publish-people.ts";
import { assetId, PEOPLE, PERSON_KEYS, type PersonKey } from "./roster.ts";

/** Rows well behind the recommended ones: nobody's room, and one with the older kind of record. */
export const EMPTY_ROW = 41;
export const LEGACY_ROW = 29;

const REVISION = "1";

/** The person as the character catalogue describes it, with the model store's token in its URLs. */
export function characterAsset(key: PersonKey): CompanionAsset {
  const { model, portrait } = personPaths(key);
  return {
    asset_id: assetId(key),
    kind: "character",
    name: PEOPLE[key].name,
    runtime_key: key,
    rig_family: PEOPLE[key].gender === "girl" ? "humanoid-female" : "humanoid-male",
    model_url: `{{models}}${model}`,
    thumbnail_url: `{{models}}${portrait}`,
    asset_revision: 1,
  };
}

/** The person as the public list of character packages describes it. */
export function characterPackage(key: PersonKey) {
  const { model, portrait, fullbody } = personPaths(key);
  return {
    id: assetId(key),
    name: PEOPLE[key].name,
    gender: PEOPLE[key].gender,
    glb_url: `{{models}}${model}`,
    avatar_thumbnail_url: `{{models}}${portrait}`,
    fullbody_url: `{{models}}${fullbody}`,
  };
}

/** The people take turns, so that each of them lives in each of the baked rooms somewhere. */
export function castRooms(shareIds: readonly string[]): WorldIndex["casts"] {
  return Object.fromEntries(shareIds.map((id, row) => [id, castOf(id, row)]));
}

function castOf(sceneId: string, row: number) {
  const key = PERSON_KEYS[row % PERSON_KEYS.length]!;
  const record = { scene_id: sceneId, revision: REVISION, origin: "user_selected" };
  const companions = (character_source: string, character: CompanionAsset | null = null) => {
    return {
      schema: "tolvane-room-companions/v1",
      ...record,
      character_source,
      character,
      pets: row === EMPTY_ROW ? [] : petsOfRow(row),
    };
  };
  if (row === EMPTY_ROW || row === PETS_ONLY_ROW) return { companions: companions("none") };
  const asset = characterAsset(key);
  if (sceneId === WELL_KNOWN_ROOM_ID) asset.name = WELL_KNOWN_RESIDENT;
  if (row !== LEGACY_ROW) return { companions: companions("catalog", asset) };
  const resident = { schema: "marquil-room-resident/v2", ...record, choice: ownedChoice(key) };
  return { companions: companions("legacy"), resident };
}

function ownedChoice(key: PersonKey) {
  const { asset_id, name, model_url, thumbnail_url } = characterAsset(key);
  return {
    id: `owned:${asset_id}`,
    ownedId: asset_id,
    name,
    gender: PEOPLE[key].gender,
    access: "owned",
    available: true,
    modelUrl: model_url,
    thumbnail: thumbnail_url,
  };
}
