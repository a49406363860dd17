import { type AnchorGroup, type BasicAction, CATEGORY } from "../../body/furniture-categories.ts";

/** The command behind a panel, with its labels as source texts. */
export interface FurnitureActionRecipe {
  kind: "bed" | "sofa" | "chair";
  command: BasicAction;
  group: AnchorGroup;
  label: string;
  enterLabel: string;
  contactLabel: string;
  unsupportedLabel: string;
}

export const UNAVAILABLE_LABEL = "暂不可用";
export const PREPARING_LABEL = "准备动作";

const BED: FurnitureActionRecipe = {
  kind: "bed",
  command: "sleep",
  group: "beds",
  label: "躺一会",
  enterLabel: "躺下",
  contactLabel: "休息中",
  unsupportedLabel: UNAVAILABLE_LABEL,
};

const seat = (kind: "sofa" | "chair"): FurnitureActionRecipe => ({
  kind,
  command: "relax",
  group: "seats",
  label: "坐坐",
  enterLabel: "坐下",
  contactLabel: "放松中",
  unsupportedLabel: UNAVAILABLE_LABEL,
});

const RECIPES = new Map<unknown, Readonly<FurnitureActionRecipe>>([
  [CATEGORY.bed, BED],
  [CATEGORY.sofa, seat("sofa")],
  [CATEGORY.chair, seat("chair")],
]);

export const furnitureActionRecipe = (category: unknown) => RECIPES.get(category) ?? null;
