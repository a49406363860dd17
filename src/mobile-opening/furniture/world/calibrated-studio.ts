/** Flat things in one exact export of the studio, in the coordinates of its model. */
import type { ActionFrame, FurnitureAction } from "./furniture-action.ts";
import type { PlainBounds } from "./furniture-world.ts";

export interface PlanarFocusProfile
  extends Pick<FurnitureAction, "id" | "kind" | "sourceInstance" | "caption"> {
  node: string;
  atlas: string;
  frame: ActionFrame;
  content: string;
  /** The grid of rays that proves the surface; as large as the frame unless it says otherwise. */
  samples: { columns: number; rows: number; width?: number; height?: number; tolerance: number };
  /** What the objects document must say of it. A wall has no row. */
  row?: {
    instanceId: string;
    assetId: string;
    name: string;
    category: string;
    bounds: PlainBounds;
  };
}

const TAPESTRY: PlanarFocusProfile = {
  id: "studio-tapestry-89",
  kind: "photo",
  sourceInstance: 89,
  node: "Instance_89_atlas_03",
  atlas: "atlas_03",
  caption: {
    title: "把春天挂在墙上",
    description: "叶影留住，房间慢下来。",
    credit: "房主的样例题记",
  },
  content: "original-tapestry",
  frame: {
    center: [-1.10962818, 2.0522992, -1.8572],
    normal: [0, 0, 1],
    width: 1.035542,
    height: 1.504758,
    // Keeps the eye in front of the pegboard on the opposite wall, also on tall screens.
    maxDistance: 3.15,
  },
  // The middle only: the fringe isn't rectangular.
  samples: { columns: 3, rows: 3, width: 0.58, height: 1.1, tolerance: 0.02 },
  row: {
    instanceId: "object_2c1b10aa721155490623",
    assetId: "019b4e02-c68f-7323-88e0-99504d60c022",
    name: "挂毯",
    category: "配饰",
    bounds: {
      min: [-1.6273989454724147, 1.2999203130602837, -1.9329152041862612],
      max: [-0.5918574134763774, 2.8046780824661255, -1.818050705788432],
    },
  },
};

const CLEAR_WALL: PlanarFocusProfile = {
  id: "studio-clear-wall-1114",
  kind: "graffiti",
  sourceInstance: -1114,
  node: "Instance_-1114_atlas_04",
  atlas: "atlas_04",
  content: "existing-clear-wall",
  frame: { center: [-0.72, 2.33, 1.99995], normal: [0, 0, -1], width: 0.72, height: 0.42 },
  samples: { columns: 13, rows: 7, tolerance: 0.004 },
};

export const PLANAR_PROFILES = [TAPESTRY, CLEAR_WALL];
