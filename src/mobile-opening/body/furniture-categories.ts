/** The words by which a room's objects document names kinds of furniture. They are data, not texts. */
export const CATEGORY = {
  bed: "床",
  chair: "椅子",
  sofa: "沙发",
  plant: "植物",
  table: "桌子",
  lamp: "灯具",
  decorativeLamp: "装饰灯具",
  outdoor: "户外家具",
} as const;

/** Outdoor pieces that serve as indoor ones, by their name in the stock taxonomy. */
export const OUTDOOR_ROLES: ReadonlyMap<unknown, string> = new Map([
  ["户外休闲椅", CATEGORY.chair],
  ["吊篮", CATEGORY.chair],
  ["户外吊床", CATEGORY.bed],
]);

export type BasicAction = "sleep" | "relax" | "plant";
export type FurnitureAction = BasicAction | "read";
export type AnchorGroup = "beds" | "seats" | "plants";

export interface FurnitureUse {
  group: AnchorGroup;
  categories: readonly string[];
  /** The basic one first. */
  actions: readonly [BasicAction, ...FurnitureAction[]];
}

const USES: readonly FurnitureUse[] = [
  { group: "beds", categories: [CATEGORY.bed], actions: ["sleep"] },
  { group: "seats", categories: [CATEGORY.chair, CATEGORY.sofa], actions: ["relax", "read"] },
  { group: "plants", categories: [CATEGORY.plant], actions: ["plant"] },
];

/** What a resident does with furniture of this category. */
export const useOfCategory = (category: unknown): FurnitureUse | undefined =>
  USES.find(({ categories }) => categories.some((known) => known === category));

/** Which furniture an action needs. */
export const useOfAction = (id: unknown): FurnitureUse | undefined =>
  USES.find(({ actions }) => actions.some((known) => known === id));

export const includesBed = (furniture: readonly { category: string | null }[]) =>
  furniture.some(({ category }) => category === CATEGORY.bed);
