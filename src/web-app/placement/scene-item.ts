/** From a catalogue model, whose records come in several generations, to its place in a scene. */
import { isRecord } from "../../lib/strict-records.ts";

export type CatalogueModel = Readonly<Record<string, unknown>>;
type PlanPoint = Readonly<Record<"x" | "y", number>>;

/**
 * `center` is where the middle of the footprint goes, which is the model's origin only if there is
 * no footprint or it is centred on the origin. A missing height or yaw is written as 0.
 */
export interface Placement {
  center: PlanPoint;
  /** Measured from the model's origin. */
  footprint?: Readonly<Record<"min" | "max", PlanPoint>>;
  placementHeight?: number;
  /**
   * Wins over `yaw` whenever it is given, even as 0.
   */
  placementYaw?: number;
  yaw?: number;
}

const DECORATION = "decoration";
/**
 * Factors to metres. A bare number in text counts as metres, and a unit that is not listed makes
 * the length unknown.
 */
const METRES = new Map([
  ["", 1],
  ["m", 1],
  ["cm", 0.01],
  ["mm", 0.001],
]);

/**
 * Lets nested fields be read without a check at each step: anything that is not a record becomes
 * an empty one, whose fields are all undefined.
 */
const part = (value: unknown): CatalogueModel => (isRecord(value) ? value : {});

/** Geometry is in metres; 0 stands for "not known". */
function geometryLength(value: unknown): number {
  // The type is checked first because `Number(true)` is 1 and `Number([5])` is 5, which would pass
  // for lengths. Negative, infinite and unreadable values end as 0.
  const length = typeof value === "string" || typeof value === "number" ? Number(value) : 0;
  return Number.isFinite(length) && length > 0 ? length : 0;
}

/** The catalogue's editors may write a unit, as in "45 cm". */
function catalogueLength(value: unknown): number {
  if (typeof value !== "string") return geometryLength(value);
  // "45 cm" gives "45" and "cm", hence 0.45. Text that does not match, such as "-5" or "about 2
  // m", leaves both undefined and so ends as 0, as does "1.2.3", which matches but is no number.
  const [, digits, unit] = /^([\d.]+)\s*([a-z]*)$/.exec(value.trim().toLowerCase()) ?? [];
  return geometryLength(digits) * (METRES.get(unit) ?? 0);
}

/** Each of the three from the first record that has it; 0 where none does. */
export function readModelSize(model: CatalogueModel) {
  const geometry = part(model.geometry_data);
  const named = ({ width, length, depth, height }: CatalogueModel) => [
    width,
    length ?? depth,
    height,
  ];
  // The order is the precedence. Only the metadata and the model's own fields may carry units; in
  // the geometry a text like "80 cm" is unreadable and counts as unknown.
  const sources = [
    (Array.isArray(geometry.size) ? geometry.size : []).map(geometryLength),
    named(part(model.metadata)).map(catalogueLength),
    named(model).map(catalogueLength),
    named(geometry).map(geometryLength),
  ];
  // Each axis is searched separately, so one result can mix records. Both a 0 and a missing entry
  // of a short `size` send the search on to the next source.
  const [width, depth, height] = [0, 1, 2].map((at) => sources.find((one) => one[at])?.[at] ?? 0);
  return { width, depth, height, size: [width, depth, height] };
}

/**
 * Blank text is passed over like a missing value, but the text that is found is returned
 * untrimmed.
 */
const firstText = (...values: unknown[]) =>
  values.find((value): value is string => typeof value === "string" && value.trim() !== "");

const LEVEL_NAMES = {
  2: { category: "secondary", ordinal: "second" },
  3: { category: "third", ordinal: "third" },
};

function categoryName(model: CatalogueModel, level: 2 | 3): string | undefined {
  // The field names use two words for a level: level 2 reads `model_secondary_category` but
  // `category_second_name`.
  const { category, ordinal } = LEVEL_NAMES[level];
  const record = part(model[`model_${category}_category`]);
  return firstText(
    record.name,
    record.display_name,
    model[`model_${category}_category_display_name`],
    model[`app_${category}_category_name`],
    model[`l${level}_name`],
    model[`l${level}_display_name`],
    model[`category_${ordinal}_name`],
    model[`${category}_category_name`],
  );
}

/** Where the catalogue's own notes say that the model is used. */
const usePosition = (model: CatalogueModel) =>
  firstText(part(model.metadata).use_position, model.use_position)?.trim().toLowerCase();

/** The scene keeps the model's origin, and the placement the middle of its footprint. */
function geometryData({ center, footprint, ...placement }: Placement, size: readonly number[]) {
  // A footprint from -0.2 to 1 has its middle at 0.4, so a centre of 3 gives an origin of 2.6.
  const origin = (axis: "x" | "y") =>
    center[axis] - (footprint ? (footprint.min[axis] + footprint.max[axis]) / 2 : 0);
  const pair = ({ x, y }: PlanPoint) => [x, y];
  return {
    size,
    scale: [1, 1, 1],
    position: [origin("x"), origin("y"), placement.placementHeight ?? 0],
    rotation: [-90, 0, placement.placementYaw ?? placement.yaw ?? 0],
    ...(footprint && { footprint: { min: pair(footprint.min), max: pair(footprint.max) } }),
  };
}

export function buildSceneItemRecord(
  model: CatalogueModel,
  placement: Placement,
  size: readonly number[],
  index: number,
) {
  // `??` passes over only null and undefined, so an id of 0 is kept. The `index` is what tells two
  // copies of one model apart in `scene_uuid`.
  const uuid = model.model_uuid ?? model.uuid ?? model.id;
  const name = model.display_name ?? model.name ?? "model";
  const position = usePosition(model);
  return {
    model_uuid: uuid,
    scene_uuid: [name, uuid, index].join("_"),
    global_index: null,
    category_first_id: model.category_first_id ?? part(model.model_primary_category).id,
    category_second_id: model.category_second_id ?? part(model.model_secondary_category).id,
    category_third_id:
      model.category_third_id ??
      model.product_third_category_id ??
      part(model.model_third_category).id,
    二级分类: categoryName(model, 2) ?? name,
    三级分类: categoryName(model, 3) ?? name,
    use_position: position ?? model.use_position,
    assetType: position === DECORATION ? DECORATION : model.assetType,
    display_name: name,
    description: model.description,
    geometry_data: geometryData(placement, size),
  };
}
