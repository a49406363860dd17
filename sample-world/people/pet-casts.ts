/** Which pets live in which room of the catalogue. */
import { petCatalog } from "../../src/lib/game/pets/catalog/pet-catalog.ts";
import { officialRooms } from "../../src/mobile-opening/feed/official-rooms.ts";
import type { CompanionAsset } from "../../src/mobile-opening/feed/room-cast.ts";

/** Its pets have the room to themselves. */
export const PETS_ONLY_ROW = 42;

/** A visit opens with any of the official rooms, so each has one of these. Pet ids, and names. */
const HOUSEHOLDS: readonly Record<string, string>[] = [
  // Two cats dance as a pair; all three jump.
  { "cat-orange": "橘子", "cat-tuxedo": "奥利奥", "red-deer-husky": "雪球" },
  { "cat-white": "云朵" },
  { "free-shiba_inu": "豆豆" },
  // Two dogs greet and chase each other.
  { "red-deer-husky": "阿布", "free-border_collie": "点点" },
  { "cat-tabby": "年糕", "cat-black": "煤球" },
  { "cat-spotted": "花卷" },
  { "free-golden_retriever": "麦麦", "cat-white": "汤圆" },
  { "cat-orange": "南瓜", "free-shiba_inu": "团子" },
  { "cat-tabby": "栗子" },
  { "free-dalmatian": "芝麻", "free-labrador_retriever": "可可" },
  { "cat-tuxedo": "饭团" },
  { "cat-spotted": "布丁", "free-pitbull": "土豆" },
];

const NAMES = HOUSEHOLDS.flatMap(Object.values);

/** Beyond the official rooms, two in five have a pet, and the whole catalogue takes turns. */
function householdOf(row: number): Record<string, string> {
  if (row === PETS_ONLY_ROW) return { "cat-black": "夜夜", "free-boxer": "拳拳" };
  if (row < officialRooms.length) return HOUSEHOLDS[row % HOUSEHOLDS.length]!;
  if (row % 5 > 1) return {};
  const turn = 2 * Math.floor(row / 5) + (row % 5);
  return { [petCatalog[turn % petCatalog.length]!.id]: NAMES[turn % NAMES.length]! };
}

export function petsOfRow(row: number): CompanionAsset[] {
  return Object.entries(householdOf(row)).map(([id, name]) => ({
    asset_id: `pet-${id}`,
    kind: "pet",
    name,
    runtime_key: id,
    rig_family: petCatalog.find((pet) => pet.id === id)!.motionLibrary,
    model_url: null,
    thumbnail_url: null,
    asset_revision: 1,
  }));
}
