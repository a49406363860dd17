/*
 * Assembles the plan of one room: the shell with its window, door and curtain, then the desk, the
 * reading corner and the storage, joined into a single list of items. The four helpers that return
 * items share the floor bounds, the window and the paints as module constants. The seed reaches
 * the reading corner and the storage; the shell and the desk don't receive it. Things that stand
 * on furniture are placed by written heights, so those numbers have to agree from item to item.
 */
import {
  KEYBOARD,
  LAPTOP,
  MONITOR,
  MOUSE,
} from "../../src/mobile-opening/furniture/props/reviewed-objects.ts";
import { openBook } from "../furniture/cafe.ts";
import { bookPile, bookRow, cup, frame, rug, shaped, vessel } from "../furniture/decor.ts";
import { laptop } from "../furniture/electronics.ts";
import { bareBulbLamp, deskLamp, globeLamp, tableLamp } from "../furniture/lamps.ts";
import { fig, snakePlant } from "../furniture/plants.ts";
import { chair, sofa } from "../furniture/seating.ts";
import { chest, legTable, roundTable, shelves } from "../furniture/tables.ts";
import { curtains } from "../furniture/windows.ts";
import { keyboard, monitor, mouse } from "../furniture/workshop.ts";
import { type Patch, place } from "../mesh/patch.ts";
import { branchPrint, printedPage, rugField, shapesPrint, sunPrint } from "../paint/pictures.ts";
import {
  boards,
  cloth,
  lacquer,
  plaster,
  sheer,
  speckled,
  tufted,
  wood,
} from "../paint/surfaces.ts";
import { view } from "../paint/views.ts";
import { CLEAR_SKIES, oneWindowLights } from "./daylight.ts";
import { doorItem, windowItems } from "./fittings.ts";
import { OPEN_BOOK, reviewedItems } from "./reviewed.ts";
import type { Item, RoomPlan } from "./room.ts";
import { buildShell, EDGES, onWall, portalOf } from "./shell.ts";

const FLOOR = { minX: -2.35, maxX: 1.76, minZ: -2.05, maxZ: 1.95 };
/**
 * The wall opening, the window fittings, the curtain and the portal all read this one record, so
 * they move together. Its top is at 0.8 + 1.5 = 2.3, under the curtain's 2.5 and the ceiling's
 * 2.7.
 */
const WINDOW = { at: -0.35, width: 1.8, sill: 0.8, height: 1.5 };
/**
 * Both the height of the desk and the y of the lamp on it. The screens, keyboard and mouse take no
 * height from here, so a change moves only the desk and its lamp.
 */
const DESK_TOP = 0.7758;
const BOOKS = ["#e9e2d3", "#44586e", "#d0874f", "#a9b9c6", "#2f3a48", "#d9b56a"];

/** The floor lamp whose bulb a visitor switches. No light of it is baked. */
export const SWITCHED_LAMP = { instance: 6, x: -1.98, z: -1.42, height: 1.42, radius: 0.1 };

const ash = wood("#dcc09a", "#bf9d70", 0.8);
const white = lacquer("#f3f2ee");
const graphite = lacquer("#33383f", 0.04);
const brass = lacquer("#c39b58", 0.05);
const pottery = speckled("#e6e3dc", "#6d7880", 0.2);

/** A grey-blue study: a desk with two screens, a wall of books, and a sofa to read on. */
export function buildStudy(seed: number): RoomPlan {
  // The instance numbers written out in the helpers are 1 to 11, 15 to 17 and 20, with 6 coming
  // from SWITCHED_LAMP. None occurs twice, and a new piece needs one that is still free.
  return {
    key: "study",
    title: "灰蓝书房",
    floor: FLOOR,
    items: [...building(), ...workplace(), ...readingCorner(seed), ...storage(seed)],
    portals: [portalOf(FLOOR, "left", WINDOW)],
    lights: oneWindowLights([0.72, -0.52, -0.3], [0.86, -0.3, -0.16]),
    atlases: [
      { id: "atlas_01", size: 2048 },
      { id: "atlas_03", size: 1024 },
      { id: "atlas_05", size: 1024 },
    ],
  };
}

function building(): Item[] {
  const [blue, mist] = [plaster("#8ba1b6"), plaster("#dde3e6")];
  // Length equals top, so the cloth hangs from 2.5 down to the floor. The panels centre on -0.35 ±
  // 1.02, that is -1.37 and 0.67, and each covers 0.07 of the window, which runs from -1.25 to
  // 0.55. Their seeds are 3 and 5, so the two don't fold alike.
  const drapes = curtains({
    top: 2.5,
    at: WINDOW.at,
    length: 2.5,
    rod: graphite,
    cloth: sheer("#eeebe4", 0.35),
    panels: [-1, 1].map((side) => ({
      at: WINDOW.at + side * 1.02,
      width: 0.38,
      folds: 5,
      seed: side + 4,
    })),
  });
  return [
    ...buildShell({
      floor: FLOOR,
      height: 2.7,
      floorPaint: boards({
        light: "#d6bf9f",
        dark: "#b59a76",
        width: 0.11,
        length: 0.55,
        herringbone: true,
      }),
      ceiling: { ...lacquer("#f6f4ef"), fills: true },
      skirting: white,
      walls: {
        front: { paint: mist },
        right: { paint: blue },
        back: { paint: blue },
        left: { paint: mist, openings: [WINDOW], reveal: white },
      },
    }),
    ...windowItems(FLOOR, {
      edge: "left",
      opening: WINDOW,
      frame: white,
      sill: ash,
      view: view({ kind: "hills", seed: 21, skies: CLEAR_SKIES }),
      bars: { columns: 3, rows: 2 },
    }),
    doorItem(FLOOR, "front", 0, white, brass),
    {
      instance: 20,
      name: "白纱帘",
      category: "窗帘",
      edge: EDGES.left,
      patches: onWall(FLOOR, "left", drapes),
    },
  ];
}

function workplace(): Item[] {
  // Copies each patch with detail 2 and turns the group by the desk's own quarter turn, so that
  // the devices sit square to it. The extra angle is for a device set askew: the laptop's 0.5
  // gives 0.5 - 1.571 = -1.071.
  const facingRoom = (patches: Patch[], more = 0) =>
    place(
      patches.map((patch) => ({ ...patch, detail: 2 })),
      { turn: more - Math.PI / 2 },
    );
  // The laptop, keyboard and mouse are filed under the monitor's category too, not under one of
  // their own.
  const { category } = MONITOR;
  // The lamp maker's result is spread into its item instead of filling patches. It therefore
  // supplies the patches itself, and being last, its fields would win over those written above it.
  return [
    {
      instance: 15,
      name: "电脑桌",
      category: "桌子",
      placement: { x: 1.38, z: 0.25, turn: -Math.PI / 2 },
      patches: legTable([1.7, DESK_TOP, 0.72], ash, white),
    },
    {
      instance: 16,
      name: "电脑椅",
      category: "椅子",
      placement: { x: 0.58, z: 0.29 },
      patches: chair(ash, cloth("#d0874f")),
    },
    ...reviewedItems(MONITOR, category, facingRoom(monitor(white))),
    ...reviewedItems(LAPTOP, category, facingRoom(laptop(lacquer("#c5c8cc"), graphite), 0.5)),
    ...reviewedItems(KEYBOARD, category, facingRoom(keyboard(lacquer("#8ba1b6"), white))),
    ...reviewedItems(MOUSE, category, facingRoom(mouse(white))),
    {
      instance: 17,
      name: "工作灯",
      category: "灯具",
      placement: { x: 1.58, y: DESK_TOP, z: 0.96, turn: 2.5 },
      ...deskLamp(lacquer("#d0874f", 0.04), [0, 0.2, 0.45]),
    },
  ];
}

function readingCorner(seed: number): Item[] {
  const { instance, x, z, height, radius } = SWITCHED_LAMP;
  // The two smaller frames are placed relative to the large one, and onWall later hangs all three
  // as one group. By the sizes given, the large print reaches 0.4 to either side and its
  // neighbours begin at 0.5, which leaves gaps of 0.1.
  const prints = [
    ...frame(0.8, 0.58, sunPrint("#e6e9e8", "#d0874f", ["#a9b9c6", "#6f879e", "#44586e"]), ash),
    ...place(frame(0.36, 0.48, branchPrint("#efe9dc", "#44586e"), ash), { x: 0.68, y: -0.05 }),
    ...place(frame(0.3, 0.3, shapesPrint("#efe9dc", ["#d9b56a", "#44586e"], 4), ash), {
      x: -0.65,
      y: 0.1,
    }),
  ];
  // The table's centre falls within the rug, hence its small lift of 0.014. The cup's y of 0.4
  // repeats the table's height and is relative to the table, so it has to follow that height but
  // not the lift.
  return [
    {
      instance: 1,
      name: "奶白沙发",
      category: "沙发",
      placement: { x: -0.8, z: -1.58 },
      patches: sofa({
        width: 1.8,
        depth: 0.86,
        seats: 2,
        fabric: tufted("#e9e2d3", 0.013, 0.7),
        legs: ash,
        pillows: [{ at: -1, size: 0.42, fabric: cloth("#44586e") }],
      }),
    },
    {
      instance,
      atlas: "atlas_05",
      name: "落地灯",
      category: "灯具",
      placement: { x, z },
      patches: bareBulbLamp(graphite, brass, height, radius),
    },
    {
      instance: 2,
      name: "波纹地毯",
      category: "地毯",
      placement: { x: -0.8, z: -0.3 },
      patches: rug(2.1, 1.6, rugField({ ground: "#6f879e", lines: "#e9e2d3", motif: "waves" })),
    },
    {
      instance: 3,
      name: "圆茶几",
      category: "桌子",
      placement: { x: -0.86, y: 0.014, z: -0.42 },
      patches: [
        ...roundTable(ash, ash, 0.31, 0.4),
        ...place(cup(white, lacquer("#8a4a22")), { x: 0.08, y: 0.4, z: 0.16 }),
      ],
    },
    ...reviewedItems(OPEN_BOOK, "装饰品", openBook(lacquer("#44586e"), printedPage())),
    {
      instance: 4,
      name: "沙发上方的画",
      category: "装饰画",
      edge: EDGES.back,
      patches: onWall(FLOOR, "back", prints, -0.5, 1.68),
    },
    {
      instance: 5,
      name: "琴叶榕",
      category: "植物",
      placement: { x: -1.85, z: 1.55 },
      patches: fig({ radius: 0.18, height: 0.33, paint: pottery }, 1.15, 18, seed + 3),
    },
  ];
}

function bookcase(seed: number): Patch[] {
  const { patches, levels } = shelves([1.2, 1.85, 0.3], ash, 6);
  // Rows lean left on even levels and right on odd ones, with their outer end at 0.56 of the
  // case's half width of 0.6. On level 1 the width 0.6 gives x = 0.56 - 0.3 = 0.26, so the books
  // run from -0.04 to 0.56 and leave the left free for the pile. The jar uses the same kind of gap
  // on level 3. Five widths read levels 0 to 4, so shelves must return at least that many.
  const rows = [0.95, 0.6, 1.05, 0.55, 0.8].flatMap((width, level) =>
    place(bookRow(width, BOOKS, seed + level), {
      x: (level % 2 ? 1 : -1) * (0.56 - width / 2),
      y: levels[level],
      z: 0.04,
    }),
  );
  return [
    ...patches,
    ...rows,
    ...place(bookPile(BOOKS.slice(0, 3), seed), { x: -0.32, y: levels[1] }),
    ...place(vessel(shaped("jar", 0.08, 0.18), pottery), { x: -0.3, y: levels[3] }),
  ];
}

function storage(seed: number): Item[] {
  const vase = [
    [0.06, 0],
    [0.09, 0.08],
    [0.06, 0.17],
    [0.018, 0.21],
  ] as const;
  const shade = { bottom: 0.14, top: 0.1, height: 0.17, color: "#f6ead6" };
  // The globe lamp's y of 1.85 is the bookcase's height, and the table lamp's 0.56 is that of the
  // low chest. Resize either piece and its lamp has to be moved by hand.
  return [
    {
      instance: 7,
      name: "书架",
      category: "柜子",
      placement: { x: 0.98, z: -1.88 },
      patches: bookcase(seed),
    },
    {
      instance: 8,
      name: "球形灯",
      category: "灯具",
      placement: { x: 0.62, y: 1.85, z: -1.86 },
      ...globeLamp(brass, 0.11, "#fff1dc", [0, 0.4, 0.9]),
    },
    {
      instance: 9,
      name: "窗下矮柜",
      category: "柜子",
      placement: { x: -2.08, z: 0.3, turn: Math.PI / 2 },
      patches: chest([1.3, 0.56, 0.4], ash, lacquer("#6f879e"), brass, { columns: 3, rows: 1 }),
    },
    {
      instance: 10,
      name: "陶台灯",
      category: "灯具",
      placement: { x: -2.08, y: 0.56, z: -0.12 },
      ...tableLamp(pottery, vase, shade, [0, 0.6, 1.3]),
    },
    {
      instance: 11,
      name: "虎尾兰",
      category: "植物",
      placement: { x: 1.45, z: 1.55 },
      patches: snakePlant({ radius: 0.15, height: 0.32, paint: white }, 0.6, 12, seed + 7),
    },
  ];
}
