/*
 * Puts together the plan of a room with windows in two opposite walls; buildStudio joins the lists
 * that its helpers return. Some pieces have their place dictated: the tapestry, the tall window
 * and its header are fitted into the boxes in FIXED, and the desk into the bounds of its record,
 * whatever size their builders give them. The rest is arranged by hand around these, with a
 * placement or through onWall. Heights of things that stand on furniture are written out as
 * numbers, so a change to a cabinet or table has to be carried over to what it bears.
 */
import { STUDIO_DESK } from "../../src/mobile-opening/furniture/props/reviewed-objects.ts";
import { basket, bookPile, bookRow, cup, frame, rug, shaped, vessel } from "../furniture/decor.ts";
import { deskLamp, floorLamp, globeLamp } from "../furniture/lamps.ts";
import { fig, snakePlant, trailing } from "../furniture/plants.ts";
import { chair, sofa } from "../furniture/seating.ts";
import { chest, legTable, roundTable } from "../furniture/tables.ts";
import { tallWindow } from "../furniture/tall-window.ts";
import {
  brushes,
  easel,
  keyboard,
  monitor,
  mouse,
  pegboard,
  slatPanel,
  tapestry,
} from "../furniture/workshop.ts";
import { place } from "../mesh/patch.ts";
import { box } from "../mesh/solids.ts";
import { type Bounds, fitTo } from "../mesh/triangles.ts";
import { leafTapestry, rugField, shapesPrint } from "../paint/pictures.ts";
import { cloth, lacquer, plaster, speckled, wood } from "../paint/surfaces.ts";
import { view } from "../paint/views.ts";
import { windowItems } from "./fittings.ts";
import { reviewedItems } from "./reviewed.ts";
import { type Item, keepOffWalls, type RoomPlan } from "./room.ts";
import { buildShell, EDGES, type Opening, onWall, portalOf, SECTION } from "./shell.ts";

/**
 * The middle in x is -0.05, not 0. A piece on the back wall therefore ends up 0.05 to the left of
 * its `at`: the pegboard's 0.9 becomes x 0.85, the same as the tool cabinet below it.
 */
const FLOOR = { minX: -2.1, maxX: 2, minZ: -2, maxZ: 2 };
/**
 * On the left wall `at` runs towards -z, so the centre is at z 0.25 and the opening spans z -0.45
 * to 0.95. The low cabinet stands at the same z, and its top at 0.5 stays below the sill.
 */
const SIDE_WINDOW: Opening = { at: -0.25, width: 1.4, sill: 0.95, height: 1.3 };

/**
 * Props that visitors add to this room (a curtain, an album, a drawing on the wall) are measured
 * for these pieces, so their numbers, names, atlases and bounds stay exactly as they are.
 */
const FIXED = {
  tapestry: {
    min: [-1.6273989454724147, 1.2999203130602837, -1.9329152041862612],
    max: [-0.5918574134763774, 2.8046780824661255, -1.818050705788432],
  },
  window: {
    min: [1.968748924, 0.000061067, -1.537656968],
    max: [2.031252019, 2.399939029, 1.662342993],
  },
  header: {
    min: [1.999998322, 2.399994029, -1.53765579],
    max: [2.100001863, 2.800006257, 1.662344392],
  },
} as const;

/**
 * Matches the fixed window: the centre at z 0.0623435 and the width of 3.2 give z -1.5377 to
 * 1.6623, the ends of its bounds. The hole runs over the full wall height of 2.8, so the wall gets
 * no faces at its sill or top; the glass fills it up to 2.4 and the header covers the rest.
 */
const TALL_WINDOW: Opening = { at: 0.0623435, width: 3.2, sill: 0, height: 2.8 };

const birch = wood("#e3c79c", "#cba676", 0.8);
const white = lacquer("#f5f3ee");
const steel = lacquer("#2f3338", 0.04);
/**
 * One paint for the four walls and the header, so that the header passes for a part of the wall.
 */
const walls = plaster("#efece5");
const mustard = cloth("#cf9b3f", { thread: 0.013 });
const blue = lacquer("#3c629e", 0.04);
const pottery = speckled("#e9e6df", "#6d7880", 0.2);

/**
 * Serves day and night. At night the sun's colour is zero, so the direction adds no light there
 * and merely fills the field.
 */
const noon = { sun: [-0.72, -0.62, -0.22] as [number, number, number] };
/**
 * In the order of STATES: day, evening, night. The suns travel towards -x, so direct sunlight
 * comes in through the tall window in the right wall; the window on the left gets only light from
 * its view.
 */
const LIGHTS: RoomPlan["lights"] = [
  {
    ...noon,
    sunColor: [2.1, 1.95, 1.7],
    sky: [2.3, 2.6, 3],
    ground: [1.7, 1.8, 1.8],
    fill: [0.75, 0.77, 0.8],
    exposure: 0.9,
    balance: [1, 1, 1],
  },
  {
    sun: [-0.86, -0.3, -0.3],
    sunColor: [5, 2.5, 1.3],
    sky: [1.1, 0.8, 1],
    ground: [0.6, 0.45, 0.45],
    fill: [0.2, 0.16, 0.16],
    exposure: 1,
    balance: [1, 1, 1],
  },
  {
    ...noon,
    sunColor: [0, 0, 0],
    sky: [0.06, 0.1, 0.22],
    ground: [0.05, 0.06, 0.1],
    fill: [0.055, 0.057, 0.075],
    exposure: 1.18,
    balance: [1, 1, 1],
  },
];

/** A bright studio: concrete, birch and a mustard sofa, the town behind tall glass. */
export function buildStudio(seed: number): RoomPlan {
  // The right portal is cut down to 2.4, the height of the glass, because TALL_WINDOW also
  // includes the part behind the header, where no light comes in. The atlas list has to contain
  // every id that an item below names, such as atlas_05 for the floor lamp.
  return {
    key: "studio",
    title: "窗边工作室",
    floor: FLOOR,
    items: [
      ...building(),
      ...furniture(),
      ...deskThings(),
      ...easelCorner(seed),
      ...lowCabinet(seed),
      ...wallOverTools(seed),
      ...smallThings(seed),
    ],
    portals: [
      portalOf(FLOOR, "right", { ...TALL_WINDOW, height: 2.4 }),
      portalOf(FLOOR, "left", SIDE_WINDOW),
    ],
    lights: LIGHTS,
    atlases: [
      { id: "atlas_01", size: 2048 },
      { id: "atlas_03", size: 1024 },
      { id: "atlas_04", size: 1024 },
      { id: "atlas_05", size: 1024 },
      { id: "atlas_06", size: 1024 },
    ],
  };
}

function building(): Item[] {
  // Both windows show this one view, so a change to it alters the outlook on both sides.
  const town = view({
    kind: "city",
    seed: 5,
    skies: [
      ["#f3f1ea", "#a9cbe4"],
      ["#ffc38c", "#a98bb0"],
      ["#2b3a63", "#0a1230"],
    ],
  });
  // The front wall, the tall window and the header have numbers and atlases of their own; the
  // other walls keep the defaults of buildShell, such as -12 for the right one. All are negative,
  // which marks them as building and keeps them out of the furniture checks. The header's box of
  // 0.1 by 0.4 by 3.2 is nearly the size of its bounds, so fitting hardly stretches it. Only its
  // left side and its underside take the wall's paint; the others are cut faces.
  return [
    ...buildShell({
      floor: FLOOR,
      height: 2.8,
      floorPaint: speckled("#cfcac0", "#b3ada2", 0.12, 0.02),
      ceiling: { ...lacquer("#f6f4ef"), fills: true },
      skirting: white,
      skirtingHeight: 0.07,
      walls: {
        front: { paint: walls, instance: -1114, atlas: "atlas_04" },
        right: { paint: walls, openings: [TALL_WINDOW] },
        back: { paint: walls },
        left: { paint: walls, openings: [SIDE_WINDOW] },
      },
    }),
    {
      instance: -1118,
      atlas: "atlas_06",
      name: "tall window",
      category: "窗户",
      edge: EDGES.right,
      extras: { opening_kind: "window" },
      patches: tallWindow(bounds("window"), steel, town),
    },
    {
      instance: -1108,
      atlas: "atlas_03",
      name: "window header",
      category: "墙",
      edge: EDGES.right,
      patches: fitTo(
        box({
          size: [0.1, 0.4, 3.2],
          paint: SECTION,
          paints: { left: walls, bottom: walls },
          detail: 0.7,
        }),
        bounds("header"),
      ),
    },
    ...windowItems(FLOOR, {
      edge: "left",
      opening: SIDE_WINDOW,
      frame: steel,
      sill: birch,
      view: town,
      bars: { columns: 2, rows: 1 },
    }),
  ];
}

function furniture(): Item[] {
  // The last argument has one number for each lighting state, with the lamp dark by day. The
  // result is spread into the item below, which gives it the lamp's patches.
  const reading = floorLamp(
    steel,
    1.55,
    { bottom: 0.17, top: 0.17, height: 0.22, color: "#f6eedd" },
    [0, 0.55, 1.1],
  );
  // Desk and tapestry have no placement, since fitting already sets them down in the room. The
  // tapestry is built 1.035 by 1.5 for bounds of about 1.036 by 1.505, so its print keeps its
  // proportions. Its ids and the number 89 belong to what props are measured for and must stay.
  // The desk's number comes from its record, so new furniture must not take it.
  return [
    ...reviewedItems(STUDIO_DESK, "桌子", legTable([1.05, 0.75, 0.69], birch, birch)),
    {
      instance: 89,
      atlas: "atlas_03",
      instanceId: "object_2c1b10aa721155490623",
      assetId: "019b4e02-c68f-7323-88e0-99504d60c022",
      name: "挂毯",
      category: "配饰",
      edge: EDGES.back,
      patches: fitTo(tapestry(1.035, 1.5, leafTapestry(), birch), bounds("tapestry")),
    },
    {
      instance: 1,
      name: "芥末黄沙发",
      category: "沙发",
      placement: { x: -1.08, z: -1.45 },
      patches: sofa({
        width: 1.75,
        depth: 0.86,
        seats: 2,
        fabric: mustard,
        legs: birch,
        pillows: [
          { at: -1, size: 0.42, fabric: cloth("#eee7d9") },
          { at: 0.95, size: 0.42, fabric: cloth("#41638f") },
        ],
      }),
    },
    {
      instance: 3,
      name: "工作椅",
      category: "椅子",
      placement: { x: -0.56, z: 1.02 },
      patches: chair(birch, cloth("#41638f")),
    },
    {
      instance: 4,
      name: "拱纹地毯",
      category: "地毯",
      placement: { x: -0.45, z: -0.35 },
      patches: rug(2.3, 1.55, rugField({ ground: "#efe9dd", lines: "#5f7fa8", motif: "arches" })),
    },
    {
      instance: 5,
      name: "工具柜",
      category: "柜子",
      placement: { x: 0.85, z: -1.78 },
      patches: chest([1.2, 0.72, 0.42], birch, white, blue, { columns: 3, rows: 2, legs: 0.1 }),
    },
    {
      instance: 6,
      atlas: "atlas_05",
      name: "落地灯",
      category: "灯具",
      placement: { x: 0.02, z: -1.74 },
      ...reading,
    },
  ];
}

function deskThings(): Item[] {
  const desk = deskLamp(lacquer("#d65f3f", 0.04), [0, 0.14, 0.3]);
  // The 0.74 is written by hand and not taken from the desk's bounds, so it has to follow if those
  // change. The desk is near the front wall: a turn of half a circle points the monitor's +z side
  // back into the room, and the extra 0.2 swings it towards -x, where the chair is. The mouse is
  // placed relative to the keyboard and moves along with it.
  return [
    {
      instance: 7,
      name: "桌面台灯",
      category: "灯具",
      placement: { x: -0.98, y: 0.74, z: 1.88 },
      ...desk,
    },
    {
      instance: 8,
      name: "显示器",
      category: "电子用品",
      placement: { x: -0.3, y: 0.74, z: 1.84, turn: Math.PI + 0.2 },
      patches: monitor(steel),
    },
    {
      instance: 9,
      name: "键盘和鼠标",
      category: "电子用品",
      placement: { x: -0.82, y: 0.74, z: 1.42 },
      patches: [
        ...keyboard(lacquer("#d9d6cf"), white),
        ...place(mouse(white), { x: 0.2, z: 0.02 }),
      ],
    },
  ];
}

function easelCorner(seed: number): Item[] {
  // The fig counts as 植物 and stands on the floor, so the room test wants a free spot within 0.45
  // of its bounding box. The easel's category isn't among those checked.
  return [
    {
      instance: 10,
      name: "画架",
      category: "装饰品",
      placement: { x: 1.4, z: -0.95, turn: 0.4 },
      patches: easel(birch, lacquer("#efe9dc")),
    },
    {
      instance: 11,
      name: "琴叶榕",
      category: "植物",
      placement: { x: 1.55, z: 1.55 },
      patches: fig({ radius: 0.19, height: 0.33, paint: pottery }, 1.25, 24, seed + 12),
    },
  ];
}

function lowCabinet(seed: number): Item[] {
  const globe = globeLamp(steel, 0.1, "#fff3e0", [0, 0.3, 0.7]);
  // Turned a quarter, the cabinet's depth of 0.4 runs along x, from -2.08 to -1.68, which leaves 2
  // cm to the wall. The books share that turn, so their local x runs along the cabinet towards -z:
  // the row at -0.38 ends up at z 0.63, the pile at 0.02 at z 0.23. The globe lamp isn't turned
  // and gives its z directly, -0.17. All of them stand at y 0.5, the cabinet's height.
  return [
    {
      instance: 12,
      name: "矮柜",
      category: "柜子",
      placement: { x: -1.88, z: 0.25, turn: Math.PI / 2 },
      patches: chest([1.3, 0.5, 0.4], birch, birch, steel, { columns: 3, rows: 1, legs: 0.08 }),
    },
    {
      instance: 13,
      name: "矮柜上的书和唱片",
      category: "装饰品",
      placement: { x: -1.9, y: 0.5, z: 0.25, turn: Math.PI / 2 },
      patches: [
        ...place(
          bookRow(
            0.42,
            ["#3c629e", "#efe9dd", "#cf9b3f", "#d65f3f", "#a9bccb", "#2f3338"],
            seed + 3,
          ),
          { x: -0.38 },
        ),
        ...place(bookPile(["#efe9dd", "#41638f", "#cf9b3f"], seed + 4, 0.25), { x: 0.02 }),
      ],
    },
    {
      instance: 20,
      name: "球形灯",
      category: "灯具",
      placement: { x: -1.9, y: 0.5, z: -0.17 },
      ...globe,
    },
  ];
}

function wallOverTools(seed: number): Item[] {
  // Everything on the board is put up by onWall, with the inner `place` setting its distance from
  // the wall. The little shelf has its foot at 1.52 and is 0.016 thick, hence 1.536 for the plant
  // and the cup on it. keepOffWalls needs room coordinates, so it comes after onWall. It wraps the
  // plant alone, because it pushes out whatever is nearer than 0.06 to a wall: a leaf 0.02 behind
  // the wall moves to 0.0036 / 0.14, about 0.026 in front. Below, brushes and cup share one
  // `place` so that they stay together.
  return [
    {
      instance: 14,
      name: "洞洞板",
      category: "装饰品",
      edge: EDGES.back,
      patches: [
        ...onWall(FLOOR, "back", pegboard(1.2, 0.82, birch), 0.9, 1.12),
        ...onWall(
          FLOOR,
          "back",
          place(box({ size: [0.5, 0.016, 0.13], round: 0.003, paint: white }), { z: 0.095 }),
          0.64,
          1.52,
        ),
        ...keepOffWalls(
          onWall(
            FLOOR,
            "back",
            place(trailing({ radius: 0.06, height: 0.1, paint: blue }, 0.3, 8, seed + 5), {
              z: 0.1,
            }),
            0.52,
            1.536,
          ),
          FLOOR,
        ),
        ...onWall(
          FLOOR,
          "back",
          place(vessel(shaped("cup", 0.035, 0.09), white), { z: 0.1 }),
          0.78,
          1.536,
        ),
        ...onWall(
          FLOOR,
          "back",
          place(
            frame(
              0.3,
              0.4,
              shapesPrint("#f0e9db", ["#d65f3f", "#3c629e", "#e7b04a"], 9),
              steel,
              0.014,
            ),
            { z: 0.032 },
          ),
          1.2,
          1.6,
        ),
      ],
    },
    {
      instance: 15,
      name: "画笔和颜料",
      category: "装饰品",
      placement: { x: 0.85, y: 0.72, z: -1.78 },
      patches: [
        ...place(
          [
            ...vessel(shaped("cup", 0.05, 0.12), pottery),
            ...brushes([birch, blue, lacquer("#d65f3f"), birch, steel, birch, mustard], 0.26),
          ],
          { x: -0.42, z: 0.04 },
        ),
        ...["#d65f3f", "#e7b04a", "#3c629e", "#f1ede4"].flatMap((color, i) =>
          place(vessel(shaped("jar", 0.034, 0.075), lacquer(color)), {
            x: -0.2 + i * 0.085,
            z: 0.05 + (i % 2) * 0.06,
          }),
        ),
        ...place(bookPile(["#efe9dd", "#a9bccb"], seed + 6, 0.26), { x: 0.38 }),
      ],
    },
  ];
}

function smallThings(seed: number): Item[] {
  // The slat panel's -1.1 becomes x -1.15, so its 1.9 metres reach from the left wall at -2.1 to
  // -0.2 and pass behind the sofa and the tapestry. The cup's y of 0.46 repeats the height of the
  // side table.
  return [
    {
      instance: 16,
      name: "虎尾兰",
      category: "植物",
      placement: { x: -1.78, z: 1.66 },
      patches: snakePlant(
        { radius: 0.15, height: 0.32, paint: lacquer("#d65f3f", 0.05) },
        0.64,
        12,
        seed + 7,
      ),
    },
    {
      instance: 17,
      name: "藤编篮",
      category: "装饰品",
      placement: { x: 1.68, z: -1.72 },
      patches: basket(0.19, 0.36, "#c9a678"),
    },
    {
      instance: 18,
      name: "原木墙板",
      category: "装饰品",
      edge: EDGES.back,
      // Covers the top edge of the wall, which would shine through where both meet.
      patches: onWall(FLOOR, "back", slatPanel(1.9, 2.802, birch, SECTION), -1.1),
    },
    {
      instance: 19,
      name: "小边桌",
      category: "桌子",
      placement: { x: 0.0, z: -0.95 },
      patches: [
        ...roundTable(white, steel, 0.22, 0.46),
        ...place(cup(lacquer("#3c629e"), lacquer("#4b2e1e")), { x: 0.03, y: 0.46, z: 0.03 }),
      ],
    },
  ];
}

function bounds(piece: keyof typeof FIXED): Bounds {
  // `as const` makes the tuples in FIXED readonly. The copies satisfy Bounds and give each caller
  // arrays of its own, so FIXED itself can't be changed through them.
  const { min, max } = FIXED[piece];
  return { min: [...min], max: [...max] };
}
