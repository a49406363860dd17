/*
 * Lays out one room as plain data: a list of items, the opening that lets light in, the outdoor
 * light and the atlases. Four helpers build the items in groups, and buildRecordRoom joins their
 * lists. Free-standing pieces are modelled around the origin and carry a placement; pieces put up
 * with onWall and those fitted to reviewed bounds come out in room coordinates and have none. The
 * seed reaches the book and plant builders with a different offset at each call. Lamps aren't
 * listed, because a RoomPlan leaves them to be derived from the items.
 */
import {
  LIFT_DESK,
  RECORD_PLAYER,
} from "../../src/mobile-opening/furniture/props/reviewed-objects.ts";
import { bed } from "../furniture/bed.ts";
import { wallShelf } from "../furniture/cafe.ts";
import { basket, bookPile, bookRow, cup, frame, roundRug, rug } from "../furniture/decor.ts";
import { liftDesk, record, recordPlayer, speaker } from "../furniture/electronics.ts";
import { deskLamp, floorLamp, globeLamp } from "../furniture/lamps.ts";
import { palm, snakePlant, trailing } from "../furniture/plants.ts";
import { chair, tubChair } from "../furniture/seating.ts";
import { chest, shelves } from "../furniture/tables.ts";
import { type Patch, place } from "../mesh/patch.ts";
import type { Paint } from "../paint/paint.ts";
import { rugField, shapesPrint, sunPrint } from "../paint/pictures.ts";
import { boards, cloth, lacquer, plaster, speckled, tufted, wood } from "../paint/surfaces.ts";
import { view } from "../paint/views.ts";
import { CLEAR_SKIES, oneWindowLights } from "./daylight.ts";
import { doorItem, windowItems } from "./fittings.ts";
import { reviewedItems } from "./reviewed.ts";
import type { Item, RoomPlan } from "./room.ts";
import { buildShell, EDGES, onWall, portalOf } from "./shell.ts";

/**
 * The middle of this rectangle is x 0.21, z 0.05, not the origin. Positions given to onWall count
 * from that middle, placements from the origin, so moving one side shifts pieces on the adjoining
 * walls by half as much and leaves furniture where it is.
 */
const FLOOR = { minX: -1.88, maxX: 2.3, minZ: -2, maxZ: 2.1 };
/**
 * On the left wall a positive `at` runs towards -z: the centre is at z 0.05 - 0.95 = -0.9 and the
 * opening spans z -1.75 to -0.05. The hole, the window parts and the portal all take this one
 * object, which keeps them aligned.
 */
const WINDOW = { at: 0.95, width: 1.7, sill: 1.08, height: 1.25 };
const SLEEVES = ["#c9603c", "#e8b657", "#2f5d5a", "#f0e4cf", "#7c3f36", "#e0987a"];
/** Turns what faces +z to face into the room from the left wall. */
const FROM_LEFT = { turn: Math.PI / 2 };

/**
 * Shared by the window frame, desk, chairs, bed and shelves, so a change here recolours the whole
 * set.
 */
const teak = wood("#b07a48", "#84522d");
const cream = lacquer("#f4ecdd");
const brass = lacquer("#c39b58", 0.05);

/** A record lover's bedroom: teak, clay and deep green, with the garden over a long desk. */
export function buildRecordRoom(seed: number): RoomPlan {
  // Both vectors handed to oneWindowLights point down and towards +x, which is the way in through
  // the only window, in the left wall.
  return {
    key: "records",
    title: "黑胶卧室",
    floor: FLOOR,
    items: [...building(), ...desk(seed), ...sleeping(seed), ...listening(seed)],
    portals: [portalOf(FLOOR, "left", WINDOW)],
    lights: oneWindowLights([0.7, -0.56, 0.34], [0.86, -0.3, 0.2]),
    atlases: [
      { id: "atlas_01", size: 2048 },
      { id: "atlas_03", size: 1024 },
      { id: "atlas_04", size: 1024 },
    ],
  };
}

function building(): Item[] {
  const pale = plaster("#f3e8d8");
  // buildShell cuts the hole and windowItems fills it, so both need the same edge and opening.
  // `reveal` paints the sides of the hole cream; without it they would take the wall's plaster.
  return [
    ...buildShell({
      floor: FLOOR,
      height: 2.7,
      floorPaint: boards({ light: "#d9b98d", dark: "#b8925f", width: 0.12, length: 1.3 }),
      ceiling: { ...lacquer("#f6f2eb"), fills: true },
      skirting: cream,
      walls: {
        front: { paint: pale },
        right: { paint: pale },
        back: { paint: plaster("#d9977a") },
        left: { paint: pale, openings: [WINDOW], reveal: cream },
      },
    }),
    ...windowItems(FLOOR, {
      edge: "left",
      opening: WINDOW,
      frame: teak,
      sill: teak,
      view: view({ kind: "garden", seed: 14, skies: CLEAR_SKIES }),
      bars: { columns: 3, rows: 1 },
    }),
    doorItem(FLOOR, "front", -0.9, cream, brass),
  ];
}

/** The digital album stands between the record player and the chair. */
function desk(seed: number): Item[] {
  // Each part is turned before reviewedItems gets it, because the bounds it fits to are those of
  // the piece as it stands. Turning afterwards would swing the desk out of them. The parts stay
  // separate lists, since their order decides which atlas each one gets.
  const parts = liftDesk(1.95, 0.741, teak, cream).map((part) => place(part, FROM_LEFT));
  const player = recordPlayer(wood("#7d4a2b", "#55301b"), lacquer("#d8d2c6"));
  // Lamp, books and cup stand at y 0.741, the height also given to liftDesk, so these numbers
  // change together. The reviewed pieces bring their instance numbers from their records, and the
  // numbers written here must not collide with those.
  return [
    ...reviewedItems(LIFT_DESK, "桌子", ...parts),
    ...reviewedItems(RECORD_PLAYER, RECORD_PLAYER.category, place(player, FROM_LEFT)),
    {
      instance: 5,
      name: "柚木椅",
      category: "椅子",
      placement: { x: -0.82, z: -1.3, turn: -0.3 },
      patches: chair(teak, cloth("#3f6a62")),
    },
    {
      instance: 6,
      name: "绿色台灯",
      category: "灯具",
      placement: { x: -1.66, y: 0.741, z: -1.78, turn: -0.9 },
      ...deskLamp(lacquer("#2f5d5a", 0.04), [0, 0.2, 0.42]),
    },
    {
      instance: 7,
      name: "桌上的书和茶",
      category: "装饰品",
      placement: { x: -1.58, y: 0.741, z: -1.32 },
      patches: [
        ...bookPile(SLEEVES.slice(1, 4), seed + 2),
        ...place(cup(cream, lacquer("#8a4a22")), { x: 0.26, z: -0.2 }),
      ],
    },
  ];
}

function sleeping(seed: number): Item[] {
  // Sleeves are 0.36 wide and 0.44 apart, at -0.58, -0.14 and 0.3, which leaves gaps of 0.08.
  const sleeve = (art: Paint, x: number) =>
    place(frame(0.36, 0.36, art, cream), { x, y: 0.18, z: 0.02 });
  // Built around the shelf's own origin with the room on +z. The record is pitched upright at z
  // 0.008, behind the sleeves at 0.02. Its centre at x 0.47 is close to the last sleeve's right
  // edge at 0.48, so about half of it peeps out.
  const gallery = [
    ...wallShelf(1.7, teak),
    ...sleeve(sunPrint("#f0d9a8", "#c9603c", ["#7fa08f", "#2f5d5a"]), -0.58),
    ...sleeve(shapesPrint("#2f5d5a", ["#e8b657", "#f0e4cf"], 3), -0.14),
    ...place(record(0.16, "#e8b657"), { pitch: Math.PI / 2, x: 0.47, y: 0.17, z: 0.008 }),
    ...sleeve(shapesPrint("#e8b657", ["#7c3f36", "#f0e4cf", "#c9603c"], 12), 0.3),
  ];
  // onWall brings the gallery to x 0.21 + 0.74 = 0.95, the bed's own x, so the two move together.
  // It has an edge but no placement: its patches are in room coordinates already, and a placement
  // would shift them twice. The globe lamp's y of 0.48 is the height of the chest beneath it.
  return [
    {
      instance: 1,
      name: "柚木床",
      category: "床",
      placement: { x: 0.95, z: -0.84 },
      patches: bed({
        width: 1.4,
        length: 2.02,
        frame: teak,
        headboard: tufted("#3f6a62", 0.012, 0.5),
        sheet: cloth("#f2eadb"),
        duvet: cloth("#f0e4cf", { thread: 0.02 }),
        pillows: cloth("#f8f2e6"),
        accent: cloth("#dfa94c"),
        throwOver: cloth("#b9573a", { thread: 0.024, depth: 1.6 }),
      }),
    },
    {
      instance: 2,
      name: "床头柜",
      category: "柜子",
      placement: { x: 2, z: -1.76 },
      patches: chest([0.44, 0.48, 0.38], teak, cream, brass, { columns: 1, rows: 2 }),
    },
    {
      instance: 3,
      name: "球形灯",
      category: "灯具",
      placement: { x: 2, y: 0.48, z: -1.78 },
      ...globeLamp(brass, 0.12, "#fff1dc", [0, 0.4, 0.85]),
    },
    {
      instance: 8,
      name: "唱片封套",
      category: "装饰画",
      edge: EDGES.back,
      patches: onWall(FLOOR, "back", gallery, 0.74, 1.5),
    },
    {
      instance: 9,
      name: "菱格地毯",
      category: "地毯",
      placement: { x: 0.8, z: 0.4 },
      patches: rug(2.2, 1.4, rugField({ ground: "#f0e6d3", lines: "#b9573a", motif: "grid" })),
    },
    {
      instance: 11,
      name: "虎尾兰",
      category: "植物",
      placement: { x: 1.98, z: 1.1 },
      patches: snakePlant({ radius: 0.15, height: 0.32, paint: cream }, 0.62, 12, seed + 7),
    },
  ];
}

function recordShelf(seed: number): Patch[] {
  const { patches, levels } = shelves([1.1, 0.72, 0.34], teak, 3);
  const pot = { radius: 0.07, height: 0.12, paint: speckled("#e9dfcd", "#8c8478") };
  // Speakers at x -0.4 and 0.4 leave the middle of the same level to the plant. Nothing is turned
  // here; the whole shelf gets FROM_LEFT through its item's placement.
  return [
    ...patches,
    ...place(bookRow(0.9, SLEEVES, seed + 3), { x: -0.06, y: levels[0], z: 0.06 }),
    ...place(bookRow(0.6, SLEEVES, seed + 4), { x: 0.2, y: levels[1], z: 0.06 }),
    ...[-0.4, 0.4].flatMap((x) => place(speaker(teak, 0.32), { x, y: levels[2] })),
    ...place(trailing(pot, 0.2, 7, seed + 5), { y: levels[2], z: 0.08 }),
  ];
}

function listening(seed: number): Item[] {
  const poster = sunPrint("#f0d9b8", "#c9603c", ["#e0b070", "#7fa08f", "#2f5d5a"]);
  const shade = { bottom: 0.2, top: 0.12, height: 0.22, color: "#f6e3c2" };
  // The poster's -0.67 lands at z 0.05 + 0.67 = 0.72, centred over the record shelf. The lamp's
  // builder is spread into its item because it brings more than patches; `stand` moves patches and
  // light by the same placement. The palm's pot, 0.12 by 0.27, fits inside the basket of 0.16 by
  // 0.28.
  return [
    {
      instance: 12,
      name: "唱片架",
      category: "柜子",
      placement: { x: -1.68, z: 0.72, ...FROM_LEFT },
      patches: recordShelf(seed),
    },
    {
      instance: 13,
      name: "日落海报",
      category: "装饰画",
      edge: EDGES.left,
      patches: onWall(FLOOR, "left", frame(0.62, 0.82, poster, teak), -0.67, 1.72),
    },
    {
      instance: 14,
      name: "听歌的椅子",
      category: "沙发",
      placement: { x: -0.85, z: 1.55, turn: 2 },
      patches: tubChair(tufted("#dfa94c", 0.013, 0.7), teak),
    },
    {
      instance: 15,
      name: "落地灯",
      category: "灯具",
      placement: { x: -1.62, z: 1.75 },
      ...floorLamp(brass, 1.5, shade, [0, 0.55, 1.05]),
    },
    {
      instance: 16,
      name: "圆地垫",
      category: "地毯",
      placement: { x: -0.8, z: 1.5 },
      patches: roundRug(1.05, tufted("#8fa89b", 0.02)),
    },
    {
      instance: 17,
      name: "袖珍椰子",
      category: "装饰品",
      placement: { x: -0.2, z: -1.62 },
      patches: [
        ...basket(0.16, 0.28, "#c9a678"),
        ...palm({ radius: 0.12, height: 0.27, paint: cream }, 0.62, 9, seed + 9),
      ],
    },
  ];
}
