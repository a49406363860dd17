import type { Rgb } from "../paint/paint.ts";
import type { Room } from "../rooms/room.ts";
import { createDirectLight, type DirectLight, SUNNY_STATES } from "./direct-light.ts";
import { createGatherer, type Gatherer } from "./gathering.ts";
import { isOnGrid, readBetween } from "./light-between.ts";
import { CHANNELS, type LightBuffers } from "./light-buffers.ts";
import type { LightMap, LightScene } from "./light-scene.ts";
import { createSurface, readSurface, type Surface } from "./surface.ts";
import { createTracer } from "./tracer.ts";

/**
 * The steps of a room's light, each over one light map at a time and each reading only what an
 * earlier step has finished, so that the order of the work never changes the result:
 * direct light → cells → bounces between cells → gathered light of every lumel → smoothing.
 */
export interface LightStages {
  direct(map: LightMap, fromRow: number, toRow: number): void;
  cells(map: LightMap): void;
  bounce(map: LightMap, pass: number): void;
  gather(map: LightMap, fromRow: number, toRow: number, pass: number): void;
}

export interface StageInput {
  room: Room;
  maps: readonly LightMap[];
  scene: LightScene;
  buffers: LightBuffers;
  /** 1 for the full bake; fewer rays below. */
  quality: number;
}

/** What the stages of one worker share. */
interface Bench extends StageInput {
  direct: DirectLight;
  gatherer: Gatherer;
  surface: Surface;
  sum: Float32Array;
}

/** Times that light goes from cell to cell, each from one buffer into the other. */
export const BOUNCES = 4;
/**
 * Lumels between those that gather light in each pass. Later passes gather only where the light
 * between the known lumels can't be told from theirs.
 */
export const GATHER_STEPS = [4, 2, 1];

/** Limit for what one lumel passes on: things close to a bulb would only spray bright specks. */
const BRIGHTEST = 12;
/** More rays than this inside of solids, and a lumel is taken to lie there itself. */
const BURIED = 0.25;
/** Thin sheets are lit from both sides; of a solid only the outside counts. */
const SIDES = [1, -1] as const;

export function createLightStages(input: StageInput): LightStages {
  const { room, maps, scene, quality } = input;
  const tracer = createTracer(scene.bvh, scene.through);
  const bench: Bench = {
    ...input,
    direct: createDirectLight(room, tracer, quality),
    gatherer: createGatherer(maps, scene, tracer),
    surface: createSurface(),
    sum: new Float32Array(CHANNELS),
  };
  return {
    direct: (map, fromRow, toRow) => {
      eachLumel(bench, map, fromRow, toRow, (lumel) => lightDirectly(bench, map, lumel));
    },
    cells: (map) => settleCells(bench, map),
    bounce: (map, pass) => bounceCells(bench, map, pass),
    gather: (map, fromRow, toRow, pass) => gatherRows(bench, map, fromRow, toRow, pass),
  };
}

/** Visits rows of lumels with the bench's surface set to each. */
function eachLumel(
  { surface }: Bench,
  map: LightMap,
  fromRow: number,
  toRow: number,
  visit: (lumel: number, column: number, row: number) => void,
) {
  for (let row = fromRow; row < toRow; row++) {
    for (let column = 0; column < map.columns; column++) {
      readSurface(map.patch, (column + 0.5) / map.columns, (row + 0.5) / map.rows, surface);
      visit(map.first + row * map.columns + column, column, row);
    }
  }
}

function lightDirectly({ direct, buffers, surface, sum }: Bench, map: LightMap, lumel: number) {
  const { through = 0, shade = 1 } = map.patch.paint;
  buffers.normals[lumel * 3] = surface.nx * 127;
  buffers.normals[lumel * 3 + 1] = surface.ny * 127;
  buffers.normals[lumel * 3 + 2] = surface.nz * 127;
  sum.fill(0);
  for (const side of SIDES) {
    const weight = side === 1 ? 1 : through;
    if (weight === 0) continue;
    direct.addSky(surface, side, lumel, weight, sum);
    direct.addLamps(surface, side, lumel, weight * shade, sum);
    for (let state = 0; state < SUNNY_STATES; state++) {
      const cosine = direct.sunCosine(surface, side, state) * weight;
      if (cosine === 0) continue;
      buffers.sun[lumel * 2 + state]! += direct.sunShare(surface, side, state, "rough") * cosine;
    }
  }
  buffers.soft.set(sum, lumel * CHANNELS);
}

/** Averages what the lumels of each cell send back: colour × light, and the ceiling's own glow. */
function settleCells(bench: Bench, map: LightMap) {
  const { room, buffers, surface } = bench;
  const color: Rgb = [0, 0, 0];
  const counts = new Float32Array(map.cellColumns * map.cellRows);
  eachLumel(bench, map, 0, map.rows, (lumel, column, row) => {
    const cellRow = Math.floor(((row + 0.5) / map.rows) * map.cellRows);
    const cellColumn = Math.floor(((column + 0.5) / map.columns) * map.cellColumns);
    const own = cellRow * map.cellColumns + cellColumn;
    const cell = map.firstCell + own;
    counts[own]!++;
    map.patch.paint.color(surface, color);
    for (let c = 0; c < 3; c++) buffers.cellColor[cell * 3 + c]! += color[c]!;
    for (let c = 0; c < CHANNELS; c++) {
      const state = Math.floor(c / 3);
      const sun = state < SUNNY_STATES ? buffers.sun[lumel * 2 + state]! : 0;
      const light =
        buffers.soft[lumel * CHANNELS + c]! + sun * room.lights[state]!.sunColor[c % 3]!;
      buffers.cellDirect[cell * CHANNELS + c]! += color[c % 3]! * Math.min(BRIGHTEST, light);
    }
  });
  counts.forEach((count, own) => {
    const cell = map.firstCell + own;
    for (let c = 0; c < 3; c++) buffers.cellColor[cell * 3 + c]! /= count;
    for (let c = 0; c < CHANNELS; c++) {
      const at = cell * CHANNELS + c;
      const glow = map.patch.paint.fills ? room.lights[Math.floor(c / 3)]!.fill[c % 3]! : 0;
      buffers.cellDirect[at] = buffers.cellDirect[at]! / count + glow;
      buffers.cells[0][at] = buffers.cellDirect[at]!;
    }
  });
}

function bounceCells(bench: Bench, map: LightMap, pass: number) {
  const { buffers, gatherer, surface, sum, quality } = bench;
  // What earlier passes send is mixed again and again, so that only the last one's grain counts.
  const rays = Math.max(16, Math.round((pass === BOUNCES - 1 ? 48 : 16) * quality));
  const through = map.patch.paint.through ?? 0;
  const source = buffers.cells[pass % 2]!;
  const target = buffers.cells[1 - (pass % 2)]!;
  for (let own = 0; own < map.cellColumns * map.cellRows; own++) {
    const key = map.firstCell + own;
    const s = ((own % map.cellColumns) + 0.5) / map.cellColumns;
    const t = (Math.floor(own / map.cellColumns) + 0.5) / map.cellRows;
    readSurface(map.patch, s, t, surface);
    sum.fill(0);
    for (const side of SIDES) {
      const weight = side === 1 ? 1 : through;
      if (weight) gatherer.add({ surface, side, key, weight }, rays, source, sum);
    }
    for (let c = 0; c < CHANNELS; c++) {
      const at = key * CHANNELS + c;
      target[at] = buffers.cellDirect[at]! + sum[c]! * buffers.cellColor[key * 3 + (c % 3)]!;
    }
  }
}

function gatherRows(bench: Bench, map: LightMap, fromRow: number, toRow: number, pass: number) {
  const { buffers, surface } = bench;
  const { columns, rows, first } = map;
  const step = GATHER_STEPS[pass]!;
  const knownStep = GATHER_STEPS[pass - 1];
  for (let row = fromRow; row < toRow; row++) {
    if (!isOnGrid(row, rows, step)) continue;
    for (let column = 0; column < columns; column++) {
      if (!isOnGrid(column, columns, step)) continue;
      const lumel = first + row * columns + column;
      if (!knownStep || !readBetween(buffers, map, column, row, knownStep)) {
        readSurface(map.patch, (column + 0.5) / columns, (row + 0.5) / rows, surface);
        gatherLight(bench, map, lumel);
      }
      if (step === 1) addGathered(buffers, lumel);
    }
  }
}

/** Light from other surfaces, into the spare buffer; a lumel inside of a solid keeps no reach. */
function gatherLight(
  { buffers, gatherer, surface, sum, quality }: Bench,
  map: LightMap,
  key: number,
) {
  const { detail, paint } = map.patch;
  const through = paint.through ?? 0;
  const rays = Math.max(16, Math.round((detail < 0.5 ? 40 : 80) * quality));
  const cells = buffers.cells[BOUNCES % 2]!;
  sum.fill(0);
  gatherer.add({ surface, side: 1, key, weight: 1 }, rays, cells, sum);
  if (gatherer.buried > BURIED && !through) return;
  buffers.reach[key] = gatherer.reach;
  if (through) gatherer.add({ surface, side: -1, key, weight: through }, rays, cells, sum);
  buffers.spare.set(sum, key * CHANNELS);
}

function addGathered({ soft, spare, reach }: LightBuffers, lumel: number) {
  for (let at = lumel * CHANNELS; at < (lumel + 1) * CHANNELS; at++) {
    soft[at] = reach[lumel] === 0 ? 0 : soft[at]! + spare[at]!;
  }
}
