/** Rows of the objects documents of the rooms that props were measured for. Their words are data. */
import type { Triple } from "../../../lib/numbers.ts";

/** What identifies a piece of furniture. Metres in the room's model coordinates. */
export interface ReviewedObject {
  sourceInstance: number;
  instanceId: string;
  assetId: string;
  name: string;
  bounds: { min: Triple; max: Triple };
  parts: readonly string[];
}

/** The whole row, with the piece's place in the layout that the room was baked from. */
export interface ReviewedRow extends ReviewedObject {
  category: string;
  pivot: Triple;
  pivotMode: "world-bounds-bottom-center";
  originalCoordinates: "source-layout";
  originalTransform: {
    position: Triple;
    /** Degrees. */
    rotation: Triple;
    scale: number;
    size: Triple;
    note?: string;
  };
}

const LAYOUT = {
  pivotMode: "world-bounds-bottom-center",
  originalCoordinates: "source-layout",
} as const;
const ELECTRONICS = { ...LAYOUT, category: "电子用品" };

export const MONITOR: ReviewedRow = {
  ...ELECTRONICS,
  sourceInstance: 25,
  name: "单屏显示器",
  instanceId: "object_1f33e519a10806adb0a8",
  assetId: "019983b1-4c66-7fa0-ac72-4a1e275b544b",
  bounds: { min: [1.463242, 0.775813, -0.060878], max: [1.657252, 1.304368, 0.597567] },
  parts: ["SM_MergedMeshDummy_-1.012", "Instance_25_atlas_03"],
  pivot: [1.560247, 0.775813, 0.268344],
  originalTransform: {
    position: [1.658268, -0.268155, 0.775825],
    rotation: [-90, 0, -90],
    scale: 1,
    size: [0.658, 0.193, 0.528],
  },
};

export const LAPTOP: ReviewedRow = {
  ...ELECTRONICS,
  sourceInstance: 22,
  name: "笔记本电脑",
  instanceId: "object_62766c5b8c447d6ecad8",
  assetId: "01990870-af26-7e27-b2b1-118700ee3fea",
  bounds: { min: [1.120812, 0.775872, -0.473213], max: [1.561399, 1.01242, -0.044316] },
  parts: ["Instance_22_atlas_05"],
  pivot: [1.341106, 0.775872, -0.258764],
  originalTransform: {
    position: [1.341295, 0.472793, 0.77589],
    rotation: [-90, 0, 0],
    scale: 1,
    size: [0.439, 0.428, 0.236],
  },
};

export const KEYBOARD: ReviewedRow = {
  ...ELECTRONICS,
  sourceInstance: 26,
  name: "键盘",
  instanceId: "object_73dab599729b4a43ca74",
  assetId: "01993e2a-3103-78f5-afce-03a345f3f5ee",
  bounds: { min: [1.076586, 0.775906, 0.054058], max: [1.242389, 0.804698, 0.523976] },
  parts: ["Instance_26_atlas_05"],
  pivot: [1.159487, 0.775906, 0.289017],
  originalTransform: {
    position: [1.242346, -0.289021, 0.775854],
    rotation: [-90, 0, -90],
    scale: 1,
    size: [0.47, 0.165, 0.028],
  },
};

export const MOUSE: ReviewedRow = {
  ...ELECTRONICS,
  sourceInstance: 27,
  name: "鼠标",
  instanceId: "object_ba3c4b511350972b8884",
  assetId: "f9c0a98a-57ec-49fc-a474-5bc93a371f91",
  bounds: { min: [1.08803, 0.775849, 0.595189], max: [1.208475, 0.803015, 0.659662] },
  parts: ["Instance_27_atlas_03"],
  pivot: [1.148252, 0.775849, 0.627426],
  originalTransform: {
    position: [1.088199, -0.627418, 0.775849],
    rotation: [-90, 0, -270],
    scale: 1,
    size: [0.064, 0.12, 0.027],
  },
};

export const RECORD_PLAYER: ReviewedRow = {
  ...ELECTRONICS,
  sourceInstance: 10,
  name: "唱片机",
  instanceId: "object_d2d548f5274c4bec8529",
  assetId: "de86fa42-3109-450d-867f-27e32e423afd",
  bounds: { min: [-1.748, 0.740412, -0.421667], max: [-1.491216, 0.929956, -0.078362] },
  parts: ["SM_MergedMeshDummy_-1.007", "Instance_10_atlas_04"],
  pivot: [-1.619608, 0.740412, -0.250015],
  originalTransform: {
    position: [-1.491216, 0.250015, 0.740412],
    rotation: [-90, 0, -90],
    scale: 0.80843,
    size: [0.424, 0.317, 0.234],
  },
};

export const BAR_COUNTER: ReviewedRow = {
  ...LAYOUT,
  sourceInstance: 14,
  name: "实木吧台",
  category: "",
  instanceId: "object_1d3b9aa968af5824b490",
  assetId: "019f7f04-88bb-7c4c-aee1-8b632d8a7bcf",
  bounds: {
    min: [-1.6536426566068134, 0.00001682094157073326, -0.21031986145577974],
    max: [-0.7581356954697365, 1.0400909095676591, 1.8907200060429226],
  },
  parts: ["Instance_14_atlas_01"],
  pivot: [-1.205889, 0.000016, 0.8402],
  originalTransform: {
    position: [-0.7581, -0.8402, 0],
    rotation: [-90, 0, -90],
    scale: 1.040118,
    size: [2.019, 0.861, 1],
    note: "anchored at the back edge centre; real metres; width, depth, height",
  },
};

export const STUDIO_DESK: ReviewedObject = {
  sourceInstance: 2,
  name: "办公桌",
  instanceId: "object_a60eb31f5a5fe91fbdc0",
  assetId: "019ac831-876a-7e96-98d1-760947d8bd66",
  bounds: {
    min: [-1.0849041938781738, -0.009999916888773441, 1.2974247932434082],
    max: [-0.030903756618499756, 0.7400001883506775, 1.9894250631332397],
  },
  parts: ["Instance_2_atlas_05"],
};

export const LIFT_DESK: ReviewedObject = {
  sourceInstance: 4,
  name: "升降桌",
  instanceId: "object_fb534bcc8bc696091d8e",
  assetId: "019c3c49-20bc-7d9d-a054-11791066a133",
  bounds: {
    min: [-1.853443152458605, 5.960464477539062e-7, -1.9399995390053673],
    max: [-1.1467339063922213, 0.7410450577735901, 0.0122275662517497],
  },
  parts: ["Instance_4_atlas_03", "Instance_4_atlas_04"],
};
