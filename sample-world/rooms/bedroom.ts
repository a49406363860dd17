import { bed } from "../furniture/bed.ts";
import { basket, bookPile, cup, frame, roundRug, rug, shaped, vessel } from "../furniture/decor.ts";
import { deskLamp, globeLamp, tableLamp } from "../furniture/lamps.ts";
import { snakePlant, stems, trailing } from "../furniture/plants.ts";
import { chair, pouf } from "../furniture/seating.ts";
import { chest, legTable } from "../furniture/tables.ts";
import { curtains } from "../furniture/windows.ts";
import { place } from "../mesh/patch.ts";
import type { Paint } from "../paint/paint.ts";
import { mirrorFace, rugField, shapesPrint, sunPrint } from "../paint/pictures.ts";
import {
  boards,
  cloth,
  lacquer,
  leaf,
  plaster,
  sheer,
  speckled,
  tufted,
  wood,
} from "../paint/surfaces.ts";
import { view } from "../paint/views.ts";
import { doorItem, windowItems } from "./fittings.ts";
import type { Item, RoomPlan } from "./room.ts";
import { buildShell, EDGES, onWall, portalOf } from "./shell.ts";

const FLOOR = { minX: -2.3, maxX: 2.3, minZ: -2.05, maxZ: 2.05 };
const WINDOW = { at: -0.15, width: 1.9, sill: 0.62, height: 1.66 };
const DADO = 1.12;

/** Misty blue up to the height of the chairs, warm white above. */
function twoTone(): Paint {
  const [blue, white] = [plaster("#a6b6bf"), plaster("#f0ebe2")];
  return {
    color(point, out) {
      (point.gy < DADO ? blue : white).color(point, out);
    },
  };
}

const walnut = wood("#9a6f4c", "#6b4630");
const white = lacquer("#f4f0e9");
const brass = lacquer("#c39b58", 0.05);
const pottery = speckled("#dcd5c9", "#8c8478", 0.18);

const morning = { sun: [0.72, -0.5, -0.28] as [number, number, number] };
const LIGHTS: RoomPlan["lights"] = [
  {
    ...morning,
    sunColor: [4.4, 3.9, 3.2],
    sky: [5, 5.5, 6.2],
    ground: [3.6, 3.8, 3.9],
    fill: [1, 1.02, 1.05],
    exposure: 0.88,
    balance: [1, 1, 1],
  },
  {
    sun: [0.85, -0.3, -0.14],
    sunColor: [6, 2.9, 1.5],
    sky: [2.4, 1.7, 2],
    ground: [1.3, 0.9, 0.9],
    fill: [0.22, 0.17, 0.16],
    exposure: 1,
    balance: [1, 1, 1],
  },
  {
    ...morning,
    sunColor: [0, 0, 0],
    sky: [0.14, 0.22, 0.46],
    ground: [0.05, 0.07, 0.14],
    fill: [0.06, 0.062, 0.08],
    exposure: 1.18,
    balance: [1, 1, 1],
  },
];

/** A quiet bedroom: linen, walnut and misty blue, hills in the window. */
export function buildBedroom(seed: number): RoomPlan {
  return {
    key: "bedroom",
    title: "雾蓝卧室",
    floor: FLOOR,
    items: [
      ...building(),
      ...sleeping(),
      ...desk(),
      ...lamps(),
      ...dresser(seed),
      ...walls(),
      ...smallThings(seed),
    ],
    portals: [portalOf(FLOOR, "left", WINDOW)],
    lights: LIGHTS,
    atlases: [
      { id: "atlas_01", size: 2048 },
      { id: "atlas_02", size: 2048 },
    ],
  };
}

function building(): Item[] {
  return [
    ...buildShell({
      floor: FLOOR,
      height: 2.7,
      floorPaint: boards({
        light: "#dcc7aa",
        dark: "#bda383",
        width: 0.17,
        length: 1.7,
        variety: 0.7,
      }),
      ceiling: { ...lacquer("#f6f2eb"), fills: true },
      skirting: white,
      skirtingHeight: 0.11,
      walls: {
        front: { paint: twoTone() },
        right: { paint: twoTone() },
        back: { paint: twoTone() },
        left: { paint: twoTone(), openings: [WINDOW], reveal: white },
      },
    }),
    ...windowItems(FLOOR, {
      edge: "left",
      opening: WINDOW,
      frame: white,
      sill: white,
      view: view({
        kind: "hills",
        seed: 8,
        skies: [
          ["#fbf3e6", "#b5d3e6"],
          ["#ffc99a", "#b98aa6"],
          ["#22345a", "#0b1330"],
        ],
      }),
      bars: { columns: 2, rows: 2 },
    }),
    doorItem(FLOOR, "front", -1.5, white, brass),
  ];
}

function sleeping(): Item[] {
  return [
    {
      instance: 1,
      name: "双人床",
      category: "床",
      placement: { x: 0.3, z: -0.88 },
      patches: bed({
        width: 1.56,
        length: 2.02,
        frame: walnut,
        headboard: tufted("#c5ad94", 0.012, 0.5),
        sheet: cloth("#efeae0"),
        duvet: cloth("#e9e2d5", { thread: 0.02 }),
        pillows: cloth("#f6f2ea"),
        accent: cloth("#8fa5b3"),
        throwOver: cloth("#c78f5d", { thread: 0.024, depth: 1.6 }),
      }),
    },
    {
      instance: 2,
      name: "床头柜",
      category: "柜子",
      placement: { x: -0.82, z: -1.8 },
      patches: chest([0.46, 0.48, 0.38], walnut, walnut, brass, {
        columns: 1,
        rows: 2,
        legs: 0.12,
      }),
    },
    {
      instance: 3,
      name: "小圆柜",
      category: "柜子",
      placement: { x: 1.42, z: -1.8 },
      patches: chest([0.46, 0.48, 0.38], walnut, walnut, brass, {
        columns: 1,
        rows: 2,
        legs: 0.12,
      }),
    },
  ];
}

function desk(): Item[] {
  return [
    {
      instance: 4,
      name: "书桌",
      category: "桌子",
      placement: { x: 1.97, z: 1.05, turn: -Math.PI / 2 },
      patches: legTable([1.2, 0.74, 0.58], walnut, walnut),
    },
    {
      instance: 5,
      name: "木椅",
      category: "椅子",
      placement: { x: 1.42, z: 1.05, turn: Math.PI / 2 },
      patches: chair(walnut, cloth("#8fa5b3")),
    },
  ];
}

function lamps(): Item[] {
  const globe = globeLamp(brass, 0.11, "#fff1dc", [0, 0.35, 0.75]);
  const table = tableLamp(
    lacquer("#7f95a3", 0.05),
    [
      [0.07, 0],
      [0.1, 0.07],
      [0.085, 0.15],
      [0.03, 0.21],
      [0.018, 0.24],
    ],
    { bottom: 0.145, top: 0.1, height: 0.17, color: "#f6ead6" },
    [0, 0.45, 0.95],
  );
  const reading = deskLamp(brass, [0, 0, 0.3]);
  return [
    {
      instance: 6,
      name: "床头台灯",
      category: "灯具",
      placement: { x: -0.82, y: 0.48, z: -1.84 },
      ...table,
    },
    {
      instance: 7,
      name: "球形灯",
      category: "灯具",
      placement: { x: 1.46, y: 0.48, z: -1.84 },
      ...globe,
    },
    {
      instance: 8,
      name: "阅读灯",
      category: "灯具",
      placement: { x: 2.1, y: 0.74, z: 1.52, turn: Math.PI / 2 },
      ...reading,
    },
  ];
}

function dresser(seed: number): Item[] {
  return [
    {
      instance: 9,
      name: "长绒地毯",
      category: "地毯",
      placement: { x: 0.3, z: 0.1 },
      patches: rug(2.5, 1.7, rugField({ ground: "#ebe3d6", lines: "#a9b6bd", motif: "waves" })),
    },
    {
      instance: 10,
      name: "虎尾兰",
      category: "植物",
      placement: { x: -1.75, z: -1.5 },
      patches: snakePlant({ radius: 0.18, height: 0.36, paint: pottery }, 0.85, 16, seed + 3),
    },
    {
      instance: 11,
      name: "斗柜",
      category: "柜子",
      placement: { x: -2.06, z: 1.42, turn: Math.PI / 2 },
      patches: chest([0.96, 0.78, 0.42], white, white, brass, { columns: 2, rows: 3, legs: 0.1 }),
    },
  ];
}

function walls(): Item[] {
  return [
    {
      instance: 12,
      name: "圆镜",
      category: "镜子",
      edge: EDGES.left,
      patches: onWall(FLOOR, "left", roundMirror(brass), -1.42, 1.55),
    },
    {
      instance: 13,
      name: "床头挂画",
      category: "装饰画",
      edge: EDGES.back,
      patches: [
        ...onWall(
          FLOOR,
          "back",
          frame(
            0.92,
            0.62,
            sunPrint("#dfe5e6", "#e0a878", ["#b9c7ce", "#93a9b5", "#6f8896"]),
            walnut,
          ),
          0.3,
          1.66,
        ),
      ],
    },
    {
      instance: 14,
      name: "亚麻窗帘",
      category: "窗帘",
      edge: EDGES.left,
      patches: onWall(
        FLOOR,
        "left",
        curtains({
          top: 2.5,
          at: -0.15,
          length: 2.7,
          rod: brass,
          cloth: sheer("#eae5dc", 0.35),
          panels: [
            { at: -1.16, width: 0.4, folds: 5, seed: 3 },
            { at: 0.96, width: 0.5, folds: 6, seed: 4 },
          ],
        }),
      ),
    },
  ];
}

function smallThings(seed: number): Item[] {
  return [
    {
      instance: 15,
      name: "软凳",
      category: "椅子",
      placement: { x: -0.95, z: 1.15 },
      patches: pouf(tufted("#d8c3a8", 0.014), 0.5, 0.4),
    },
    {
      instance: 16,
      name: "斗柜上的花瓶",
      category: "装饰品",
      placement: { x: -2.08, y: 0.78, z: 1.16 },
      patches: [
        ...vessel(shaped("jar", 0.08, 0.2), pottery),
        ...stems(0.14, 0.46, 7, leaf("#8ea08a", "#c3cbb2"), seed + 4),
      ],
    },
    {
      instance: 17,
      name: "床头的书",
      category: "装饰品",
      placement: { x: 1.32, y: 0.48, z: -1.68 },
      patches: bookPile(["#8fa5b3", "#e7ded0"], seed + 2, 0.19),
    },
    {
      instance: 18,
      name: "桌上的书和咖啡",
      category: "装饰品",
      placement: { x: 2.02, y: 0.74, z: 0.72 },
      patches: [
        ...bookPile(["#c78f5d", "#efe7da", "#6f8896"], seed + 5, 0.24),
        ...place(cup(white, lacquer("#4b2e1e")), { x: -0.16, z: 0.28 }),
      ],
    },
    {
      instance: 19,
      name: "绿萝",
      category: "植物",
      placement: { x: -2.08, y: 0.78, z: 1.72 },
      patches: trailing({ radius: 0.08, height: 0.13, paint: white }, 0.36, 9, seed + 9),
    },
    {
      instance: 20,
      name: "收纳篮",
      category: "装饰品",
      placement: { x: 1.92, z: 0.16 },
      patches: [
        ...basket(0.2, 0.34, "#c6a377"),
        ...place(pouf(cloth("#dfd6c8"), 0.32, 0.16), { y: 0.23 }),
      ],
    },
    {
      instance: 21,
      name: "小幅画",
      category: "装饰画",
      edge: EDGES.back,
      patches: onWall(
        FLOOR,
        "back",
        frame(
          0.34,
          0.44,
          shapesPrint("#efe6d8", ["#c78f5d", "#8fa5b3", "#e3c9a4"], 5),
          brass,
          0.018,
        ),
        1.55,
        1.6,
      ),
    },
    {
      instance: 22,
      name: "圆地垫",
      category: "地毯",
      placement: { x: -1.45, z: 1.42 },
      patches: roundRug(0.8, tufted("#cfd6d8", 0.02)),
    },
  ];
}

function roundMirror(rim: Paint) {
  const disc = (size: number, depth: number, paint: Paint) =>
    place(roundRug(size, paint), { pitch: Math.PI / 2, z: depth });
  return [...disc(0.66, 0.004, rim), ...disc(0.61, 0.012, mirrorFace())];
}
