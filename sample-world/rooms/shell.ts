import { createPatch, type Patch, place, type Vec3 } from "../mesh/patch.ts";
import { box } from "../mesh/solids.ts";
import { hex, type Paint, type SurfacePoint } from "../paint/paint.ts";
import type { Item, Portal, Room } from "./room.ts";

export const WALL_THICKNESS = 0.1;
const SLAB_HEIGHT = 0.1;
/** Leaves air over things that reach up to the wall's top, so that they aren't black from above. */
const CEILING_GAP = 0.05;

/** Outline edges in the order of the cut-away polygon, counter-clockwise seen from above. */
export const EDGES = { front: 0, right: 1, back: 2, left: 3 } as const;
export type Edge = keyof typeof EDGES;

export interface Opening {
  /** Centre of the opening in metres from the middle of the wall, to the right seen from inside. */
  at: number;
  width: number;
  sill: number;
  height: number;
}

export interface WallPlan {
  paint: Paint;
  openings?: Opening[];
  /** Sides of the openings, when they aren't painted like the wall. */
  reveal?: Paint;
  /** Own number and atlas, where props know the wall by them. */
  instance?: number;
  atlas?: string;
}

export interface ShellPlan {
  floor: Room["floor"];
  height: number;
  floorPaint: Paint;
  ceiling: Paint;
  skirting: Paint;
  skirtingHeight?: number;
  walls: Record<Edge, WallPlan>;
}

/**
 * Cut faces: wall tops and ends, the slab's rim, the outsides. No light of the room belongs on
 * them, so they carry their own, a little darker than the page behind.
 */
export const SECTION: Paint = sectionPaint(["#e9e4da", "#a9a8a8", "#24262b"]);

function sectionPaint(tones: string[]): Paint {
  const colors = tones.map(hex);
  return {
    color: (_, out) => out.fill(0),
    glow(_, state, out) {
      for (let c = 0; c < 3; c++) out[c] = colors[state]![c]!;
    },
  };
}

interface WallFrame {
  length: number;
  turn: number;
  x: number;
  z: number;
}

/** Walls are built along x with the room on their +z side; this stands them on their edge. */
export function wallFrame(floor: Room["floor"], edge: Edge): WallFrame {
  const { minX, maxX, minZ, maxZ } = floor;
  const [midX, midZ] = [(minX + maxX) / 2, (minZ + maxZ) / 2];
  switch (edge) {
    case "back":
      return { length: maxX - minX, turn: 0, x: midX, z: minZ };
    case "front":
      return { length: maxX - minX, turn: Math.PI, x: midX, z: maxZ };
    case "left":
      return { length: maxZ - minZ, turn: Math.PI / 2, x: minX, z: midZ };
    case "right":
      return { length: maxZ - minZ, turn: -Math.PI / 2, x: maxX, z: midZ };
  }
}

/** Puts something built like a wall piece (room on its +z side) on a wall. */
export function onWall(floor: Room["floor"], edge: Edge, patches: Patch[], at = 0, y = 0): Patch[] {
  return place(place(patches, { x: at, y }), wallFrame(floor, edge));
}

/** Floor slab, four walls with their openings and skirting, and the ceiling that only shades. */
export function buildShell(plan: ShellPlan): Item[] {
  const { floor } = plan;
  const outer: Vec3 = [
    floor.maxX - floor.minX + 2 * WALL_THICKNESS,
    SLAB_HEIGHT,
    floor.maxZ - floor.minZ + 2 * WALL_THICKNESS,
  ];
  const middle = { x: (floor.minX + floor.maxX) / 2, z: (floor.minZ + floor.maxZ) / 2 };
  const slab: Item = {
    instance: -1,
    name: "wood floor",
    category: "地板",
    patches: place(
      box({
        size: outer,
        paint: SECTION,
        paints: { top: inside(plan.floorPaint, outer) },
      }),
      { ...middle, y: -SLAB_HEIGHT },
    ),
  };
  const ceiling: Item = {
    instance: -2,
    name: "ceiling",
    category: "天花板",
    bakeOnly: true,
    patches: place(box({ size: outer, paint: plan.ceiling, detail: 0.2 }), {
      ...middle,
      y: plan.height + CEILING_GAP,
    }),
  };
  const walls = (Object.keys(EDGES) as Edge[]).map((edge): Item => {
    const frame = wallFrame(floor, edge);
    return {
      instance: plan.walls[edge].instance ?? -11 - EDGES[edge],
      atlas: plan.walls[edge].atlas,
      name: `wall ${edge}`,
      category: "墙",
      edge: EDGES[edge],
      patches: place(buildWall(plan, plan.walls[edge], frame.length), frame),
    };
  });
  return [slab, ceiling, ...walls];
}

/** The slab reaches under the walls; boards end where the room ends. */
function inside(floor: Paint, outer: Vec3): Paint {
  const [limitX, limitZ] = [outer[0] / 2 - WALL_THICKNESS, outer[2] / 2 - WALL_THICKNESS];
  const paintAt = ({ s, t }: SurfacePoint) =>
    Math.abs(s - 0.5) * outer[0] <= limitX && Math.abs(t - 0.5) * outer[2] <= limitZ
      ? floor
      : SECTION;
  return {
    color: (point, out) => paintAt(point).color(point, out),
    glow: (point, state, out) => paintAt(point).glow?.(point, state, out),
  };
}

/** A wall's own colour runs on behind its neighbour, or its cut face would gleam in the corner. */
const CORNER_OVERLAP = 0.004;

function buildWall(plan: ShellPlan, wall: WallPlan, length: number): Patch[] {
  const { height } = plan;
  const openings = wall.openings ?? [];
  const [left, right] = [-length / 2 - WALL_THICKNESS, length / 2];
  const corner = -length / 2 - CORNER_OVERLAP;
  const rim = box({ size: [right - left, height, WALL_THICKNESS], paint: SECTION, detail: 0.3 });
  const [, , end, start, top, bottom] = place(rim, {
    x: (left + right) / 2,
    z: -WALL_THICKNESS / 2,
  });
  return [
    wallFace({ paint: wall.paint, from: corner, to: right, height, z: 0, openings }),
    wallFace({ paint: SECTION, from: left, to: corner, height, z: 0, openings: [] }),
    wallFace({ paint: SECTION, from: left, to: right, height, z: -WALL_THICKNESS, openings }),
    end!,
    start!,
    top!,
    bottom!,
    ...openings.flatMap((opening) => reveal(opening, height, wall.reveal ?? wall.paint)),
    ...skirting(plan, openings, length),
  ];
}

interface FacePlan {
  paint: Paint;
  from: number;
  to: number;
  height: number;
  /** 0 is the side of the room; behind it the face looks outwards. */
  z: number;
  openings: readonly Opening[];
}

/** One side of a wall with holes for its openings. */
function wallFace({ paint, from, to, height, z, openings }: FacePlan): Patch {
  const sign = z === 0 ? 1 : -1;
  const edges = openings.flatMap((o) => [o.at - o.width / 2, o.at + o.width / 2]);
  const xs = lines([from, to, ...edges].map((x) => x * sign));
  const ys = lines([0, height, ...openings.flatMap((o) => [o.sill, o.sill + o.height])]);
  const width = to - from;
  return createPatch({
    paint,
    detail: paint === SECTION ? 0.1 : 1,
    us: xs.map((x) => (x - xs[0]!) / width),
    vs: ys.map((y) => y / height),
    normal: () => [0, 0, sign],
    at: (u, v) => [(xs[0]! + u * width) * sign, v * height, z],
    hole(column, row) {
      const x = ((xs[column]! + xs[column + 1]!) / 2) * sign;
      const y = (ys[row]! + ys[row + 1]!) / 2;
      return openings.some(
        (o) => Math.abs(x - o.at) < o.width / 2 && y > o.sill && y < o.sill + o.height,
      );
    },
  });
}

/** The faces inside an opening: a box turned inside out, open where it meets floor or ceiling. */
function reveal({ at, width, sill, height }: Opening, wallHeight: number, paint: Paint): Patch[] {
  const t = WALL_THICKNESS;
  const flat = (origin: Vec3, u: Vec3, v: Vec3) =>
    createPatch({
      paint,
      detail: 0.7,
      us: 1,
      vs: 1,
      at: (a, b) => origin.map((o, i) => o + u[i]! * a + v[i]! * b) as Vec3,
    });
  const [left, right, top] = [at - width / 2, at + width / 2, sill + height];
  const faces = [
    flat([left, sill, 0], [0, 0, -t], [0, height, 0]),
    flat([right, sill, -t], [0, 0, t], [0, height, 0]),
  ];
  if (sill > 0) faces.push(flat([left, sill, 0], [width, 0, 0], [0, 0, -t]));
  if (top < wallHeight) faces.push(flat([left, top, -t], [width, 0, 0], [0, 0, t]));
  return faces;
}

function skirting(plan: ShellPlan, openings: Opening[], length: number): Patch[] {
  const height = plan.skirtingHeight ?? 0.09;
  const depth = 0.014;
  const cuts = openings
    .filter((o) => o.sill < height)
    .flatMap((o) => [o.at - o.width / 2, o.at + o.width / 2])
    .sort((a, b) => a - b);
  const stops = [-length / 2 - CORNER_OVERLAP, ...cuts, length / 2];
  const ends = { left: SECTION, right: SECTION };
  const runs: Patch[] = [];
  for (let i = 0; i + 1 < stops.length; i += 2) {
    const [from, to] = [stops[i]!, stops[i + 1]!];
    if (to - from < 0.02) continue;
    const size: Vec3 = [to - from, height, depth];
    runs.push(
      ...place(box({ size, paint: plan.skirting, paints: ends, hidden: ["back"] }), {
        x: (from + to) / 2,
        z: depth / 2,
      }),
    );
  }
  return runs;
}

function lines(values: number[]): number[] {
  return [...new Set(values)].sort((a, b) => a - b);
}

/** The light that an opening lets in, measured at the outer face of the wall. */
export function portalOf(floor: Room["floor"], edge: Edge, opening: Opening): Portal {
  const { turn, x, z } = wallFrame(floor, edge);
  const [s, c] = [Math.sin(turn), Math.cos(turn)];
  const turned = (px: number, pz: number): [number, number] => [px * c + pz * s, -px * s + pz * c];
  const [cx, cz] = turned(opening.at, -WALL_THICKNESS);
  const [ax, az] = turned(opening.width / 2, 0);
  const [nx, nz] = turned(0, 1);
  return {
    center: [x + cx, opening.sill + opening.height / 2, z + cz],
    across: [ax, 0, az],
    up: [0, opening.height / 2, 0],
    normal: [nx, 0, nz],
  };
}
