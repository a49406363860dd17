import { BAR_COUNTER } from "../../src/mobile-opening/furniture/props/reviewed-objects.ts";
import {
  barCounter,
  bistroTable,
  cakeStand,
  espressoMachine,
  shellChair,
  wallShelf,
} from "../furniture/cafe.ts";
import { bookPile, cup, frame, shaped, vessel } from "../furniture/decor.ts";
import { floorLamp, globeLamp } from "../furniture/lamps.ts";
import { fig, snakePlant, stems, trailing } from "../furniture/plants.ts";
import { chair, sofa } from "../furniture/seating.ts";
import { chest, roundTable } from "../furniture/tables.ts";
import { type Patch, place } from "../mesh/patch.ts";
import { chalkMenu, chequer, tiledDado } from "../paint/cafe.ts";
import { branchPrint, shapesPrint } from "../paint/pictures.ts";
import { cloth, lacquer, leaf, plaster, speckled, wicker, wood } from "../paint/surfaces.ts";
import { view } from "../paint/views.ts";
import { CLEAR_SKIES, oneWindowLights } from "./daylight.ts";
import { doorItem, windowItems } from "./fittings.ts";
import { reviewedItems, SIDEBOARD } from "./reviewed.ts";
import { type Item, keepOffWalls, type RoomPlan } from "./room.ts";
import { buildShell, EDGES, onWall, portalOf } from "./shell.ts";

const FLOOR = { minX: -2.45, maxX: 2.3, minZ: -2.1, maxZ: 2.1 };
const WINDOW = { at: 1.05, width: 2.1, sill: 1.02, height: 1.4 };
const BAR_TOP = 1.04;

const oak = wood("#c99f70", "#a67747");
const walnut = wood("#8f6240", "#66412a");
const china = lacquer("#f6f1e7");
const iron = lacquer("#2e302e", 0.05);
const brass = lacquer("#c9a05a", 0.05);
const marble = speckled("#f0ebe1", "#b5aa98", 0.14);
const coffee = lacquer("#5a3520");

/** A corner café: green tiles, a fluted bar and a chequered floor, the town in the window. */
export function buildCafe(seed: number): RoomPlan {
  return {
    key: "cafe",
    title: "街角咖啡馆",
    floor: FLOOR,
    items: [...building(), ...bar(seed), ...sideboard(seed), ...seats(seed)],
    portals: [portalOf(FLOOR, "back", WINDOW)],
    lights: oneWindowLights([-0.3, -0.6, 0.72], [-0.42, -0.3, 0.85]),
    atlases: [
      { id: "atlas_01", size: 2048 },
      { id: "atlas_02", size: 1024 },
      { id: "atlas_03", size: 1024 },
    ],
  };
}

function building(): Item[] {
  const paint = tiledDado("#4f7f68", 1, plaster("#f4ead6"));
  const green = lacquer("#35594a");
  return [
    ...buildShell({
      floor: FLOOR,
      height: 2.75,
      floorPaint: chequer("#ede2cc", "#c98f6c", 0.34),
      ceiling: { ...lacquer("#f6f2eb"), fills: true },
      skirting: green,
      walls: {
        front: { paint },
        right: { paint },
        back: { paint, openings: [WINDOW], reveal: china },
        left: { paint },
      },
    }),
    ...windowItems(FLOOR, {
      edge: "back",
      opening: WINDOW,
      frame: green,
      sill: oak,
      view: view({ kind: "city", seed: 11, skies: CLEAR_SKIES }),
      bars: { columns: 4, rows: 2 },
    }),
    doorItem(FLOOR, "front", -0.4, green, brass),
  ];
}

function barShelves(seed: number): Patch[] {
  const jars = ["#b9673f", "#f0e6d2", "#6b4630", "#dfb15c", "#f0e6d2"].flatMap((color, i) =>
    place(
      vessel(shaped(i % 2 ? "bottle" : "jar", 0.055, i % 2 ? 0.24 : 0.16), lacquer(color), 14),
      {
        x: -0.6 + i * 0.17,
        z: 0.1,
      },
    ),
  );
  const cups = [0, 1, 2, 3, 4, 5].flatMap((i) =>
    place(vessel(shaped("cup", 0.045, 0.08), china, 12), { x: -0.62 + i * 0.14, z: 0.1 }),
  );
  const ivy = trailing({ radius: 0.07, height: 0.11, paint: china }, 0.34, 8, seed + 5);
  return [
    ...wallShelf(1.5, walnut),
    ...cups,
    ...place([...wallShelf(1.5, walnut), ...jars, ...place(ivy, { x: 0.52, z: 0.11 })], {
      y: 0.45,
    }),
  ];
}

/** The guests' side of the top stays clear for the album, the CD player and the guestbook. */
function bar(seed: number): Item[] {
  const counter = place(barCounter(walnut, oak, brass), { turn: Math.PI / 2 });
  return [
    ...reviewedItems(BAR_COUNTER, BAR_COUNTER.category, counter),
    {
      instance: 15,
      name: "咖啡机",
      category: "电器",
      placement: { x: -1.45, y: BAR_TOP, z: 0.12, turn: -Math.PI / 2 },
      patches: espressoMachine(lacquer("#c4553b", 0.04), lacquer("#c9c9c4"), china),
    },
    {
      instance: 16,
      name: "蛋糕和咖啡",
      category: "装饰品",
      placement: { x: -1.46, y: BAR_TOP, z: 1.3 },
      patches: [...cakeStand(china), ...place(cup(china, coffee), { z: -0.55 })],
    },
    {
      instance: 17,
      name: "吧台灯",
      category: "灯具",
      placement: { x: -1.48, y: BAR_TOP, z: 1.72 },
      ...globeLamp(brass, 0.1, "#fff1dc", [0, 0.6, 1.4]),
    },
    {
      instance: 18,
      name: "杯架",
      category: "装饰品",
      edge: EDGES.left,
      patches: keepOffWalls(onWall(FLOOR, "left", barShelves(seed), -1, 1.5), FLOOR),
    },
    {
      instance: 19,
      name: "菜单黑板",
      category: "装饰画",
      edge: EDGES.left,
      patches: onWall(FLOOR, "left", frame(1, 0.78, chalkMenu(), oak), 0.55, 1.8),
    },
  ];
}

/** The right half of the top stays clear for the added lamp. */
function sideboard(seed: number): Item[] {
  const body = chest([1.2, 0.84, 0.41], oak, wicker("#d9bd8e", 0.012), brass, {
    columns: 3,
    rows: 1,
  });
  const prints = [
    ...frame(0.46, 0.62, branchPrint("#efe3cb", "#4f7f68"), walnut),
    ...place(
      frame(0.4, 0.4, shapesPrint("#f0e6d2", ["#c4553b", "#dfb15c", "#6b4630"], 7), walnut),
      {
        x: 0.56,
        y: 0.08,
      },
    ),
  ];
  return [
    ...reviewedItems(SIDEBOARD, "柜子", body),
    {
      instance: 10,
      name: "干花和杂志",
      category: "装饰品",
      placement: { x: -1.56, y: 0.84, z: -1.86 },
      patches: [
        ...vessel(shaped("bottle", 0.07, 0.22), lacquer("#b9673f")),
        ...stems(0.16, 0.36, 6, leaf("#c9a56a", "#e6d2a4"), seed + 4),
        ...place(bookPile(["#4f7f68", "#f0e6d2"], seed + 2), { x: 0.28, z: 0.02 }),
      ],
    },
    {
      instance: 11,
      name: "挂画",
      category: "装饰画",
      edge: EDGES.back,
      patches: onWall(FLOOR, "back", prints, -1.35, 1.8),
    },
    {
      instance: 12,
      name: "琴叶榕",
      category: "植物",
      placement: { x: -2.08, z: -1.2 },
      patches: fig({ radius: 0.18, height: 0.33, paint: marble }, 1.3, 20, seed + 12),
    },
  ];
}

function seats(seed: number): Item[] {
  const shade = { bottom: 0.19, top: 0.13, height: 0.22, color: "#f6e6c8" };
  return [
    {
      instance: 1,
      name: "窗边卡座",
      category: "沙发",
      placement: { x: 0.85, z: -1.62 },
      patches: sofa({
        width: 1.8,
        depth: 0.84,
        seats: 2,
        fabric: cloth("#b8693f", { thread: 0.013 }),
        legs: walnut,
        pillows: [
          { at: -1, size: 0.4, fabric: cloth("#efe4cd") },
          { at: 1, size: 0.4, fabric: cloth("#4f7f68") },
        ],
      }),
    },
    {
      instance: 2,
      name: "小茶几",
      category: "桌子",
      placement: { x: 1.62, z: -0.68 },
      patches: [...roundTable(oak, walnut, 0.27, 0.44), ...place(cup(china, coffee), { y: 0.44 })],
    },
    {
      instance: 3,
      name: "咖啡桌",
      category: "桌子",
      placement: { x: 1.45, z: 1.2 },
      patches: [
        ...bistroTable(marble, iron, 0.34),
        ...place(cup(china, coffee), { x: -0.14, y: 0.73, z: 0.06 }),
        ...place(cup(lacquer("#4f7f68"), coffee), { x: 0.1, y: 0.73, z: -0.15 }),
      ],
    },
    {
      instance: 4,
      name: "贝壳椅",
      category: "椅子",
      // Square to the room: the seat search walks a grid along its axes, and must meet the scoop's middle.
      placement: { x: 0.62, z: 1.5, turn: Math.PI },
      patches: shellChair(lacquer("#e2b253", 0.03), oak),
    },
    {
      instance: 5,
      name: "木椅",
      category: "椅子",
      placement: { x: 1.85, z: 0.42, turn: -1.2 },
      patches: chair(walnut, cloth("#4f7f68")),
    },
    {
      instance: 6,
      name: "落地灯",
      category: "灯具",
      placement: { x: 2.04, z: -1.82 },
      ...floorLamp(iron, 1.58, shade, [0, 0.6, 1.2]),
    },
    {
      instance: 7,
      name: "虎尾兰",
      category: "植物",
      placement: { x: -0.3, z: -1.82 },
      patches: snakePlant({ radius: 0.14, height: 0.32, paint: china }, 0.6, 11, seed + 7),
    },
  ];
}
