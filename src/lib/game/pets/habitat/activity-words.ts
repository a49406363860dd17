/** The words by which a room's author may have named a thing. */

export interface Words {
  /** Found anywhere in a label. */
  chinese?: RegExp;
  /** Found as whole words. */
  english?: RegExp;
  exact?: readonly string[];
  /** Values of the metadata's `runtime_surface`. */
  surfaces: readonly string[];
}

const whole = (words: string) => new RegExp(`\\b(?:${words})\\b`);

export const SILL_SURFACES = ["sill", "window_sill", "solid_sill", "windowsill"];
export const WINDOW_LABELS = ["窗", "窗户", "玻璃窗", "window", "windows"];
export const WINDOW_WORD = /窗|window/i;

/** Why no pet may stand on a thing, in the order in which the reasons are given. */
export const CONSTRAINT_WORDS = {
  "heat-source": {
    surfaces: ["heat", "hot_surface", "cooktop", "stove"],
    chinese: /灶台|炉灶|燃气灶|电磁炉|火炉|壁炉|烤炉|烤箱|暖炉|热源|火盆/,
    english: whole("stove|cooktop|hob|oven|fireplace|furnace|fire pit|heater"),
  },
  "water-volume": {
    surfaces: ["water", "water_surface", "water_volume", "pool"],
    chinese: /水面|水体|泳池|水池|水槽|浴缸|鱼缸|喷泉|池塘/,
    english: whole("water surface|water volume|pool|pond|sink|bathtub|aquarium|fountain"),
  },
  plant: {
    surfaces: [],
    chinese: /植物|绿植|盆栽|盆景|花盆|树木/,
    english: whole("plant|plants|planter|potted|tree|foliage"),
  },
  "light-fixture": {
    surfaces: [],
    chinese: /灯具|吊灯|台灯|床头灯|吸顶灯|落地灯|壁灯|射灯|筒灯/,
    english: whole("lamp|chandelier|light fixture|spotlight|sconce"),
  },
  "fragile-decoration": {
    surfaces: [],
    chinese: /玻璃摆件|玻璃装饰|玻璃花瓶|水晶摆件|花瓶|瓷器|玻璃杯/,
    english: whole("glass ornament|glass decoration|vase|glassware|porcelain"),
  },
  "moving-door": {
    surfaces: ["door", "door_leaf"],
    chinese: /门扇/,
    english: whole("sliding door|door leaf|cabinet door"),
    exact: ["门", "房门", "木门", "玻璃门", "推拉门", "柜门", "door", "doors"],
  },
  "vertical-object": {
    surfaces: ["window", "window_glass", "glass", "wall", "vertical", "mirror"],
    exact: "墙 墙面 立面 隔断 镜子 挂画 wall walls mirror painting partition".split(" "),
  },
} satisfies Record<string, Words>;

export type SceneSurfaceRole =
  "floor" | "bed" | "seat" | "tabletop" | "sill" | "shelf" | "platform" | "step" | "generic";

/** The first that matches holds: a bedside table is a table, although it has a bed in its name. */
export const ROLE_WORDS: readonly (Words & { role: SceneSurfaceRole })[] = [
  {
    role: "sill",
    surfaces: SILL_SURFACES,
    chinese: /窗台|飘窗/,
    english: whole("windowsill|window sill|bay window ledge"),
  },
  {
    role: "floor",
    surfaces: ["floor", "ground"],
    chinese: /地面|地板|地坪/,
    english: whole("floor|flooring|ground"),
  },
  {
    role: "tabletop",
    surfaces: [],
    chinese: /床头柜|床边柜|床边桌|梳妆台|厨房岛台/,
    english: whole("nightstand|bedside table"),
  },
  { role: "bed", surfaces: ["bed"], chinese: /床(?!头灯)/, english: whole("bed|mattress") },
  {
    role: "seat",
    surfaces: ["seat"],
    chinese: /沙发|椅子|座椅|坐凳|长凳|凳子/,
    english: whole("sofa|couch|chair|seat|stool|bench|ottoman"),
  },
  {
    role: "tabletop",
    surfaces: ["tabletop"],
    chinese: /桌|茶几|边几|角几|台面|工作台|料理台|操作台/,
    english: whole("table|tabletop|desk|countertop|counter|workbench"),
  },
  {
    role: "shelf",
    surfaces: ["shelf"],
    chinese: /搁板|层板|置物架|书架|柜顶/,
    english: whole("shelf|shelves|shelving|bookcase|cabinet top"),
  },
  {
    role: "step",
    surfaces: ["step"],
    chinese: /台阶|踏步|阶梯/,
    english: whole("step|steps|stair|stairs"),
  },
  {
    role: "platform",
    surfaces: ["platform"],
    chinese: /平台|地台/,
    english: whole("platform|landing|ledge|pedestal"),
  },
];
